/*
 * Determines which explorer panels have a tab, which one is shown, and which row matches the
 * active pane. The page reports the panels it can show through `offerExplorerPanels`; the computed
 * values combine them with the settings and the stored choice. Selecting a panel writes to the
 * state directly, while a new order goes through the settings slice.
 */
import { attempt } from '../app/attempt.ts'
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import { computed, type ComputedRef, shallowRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import type { DropPosition } from '@/model/app/lists.ts'
import {
  availableExplorerTrees,
  isExplorerTreeAvailable,
  moveExplorerTree,
} from '@/model/explorer/explorer-trees.ts'
import { explorerRowForBinding, type ExplorerRowRef } from '@/model/explorer/row-refs.ts'
import { closeInbox } from '../inbox/triage.ts'
import type { SettingsSlice } from '../settings/settings-slice.ts'
import type { WorkspaceSelectors } from '../workspace/base/workspace-selectors.ts'

/**
 * Also the one panel on offer until the page reports its own.
 */
const FALLBACK: ExplorerTreeId = 'ai'

export interface ExplorerPanelsSlice {
  explorerPanels: ComputedRef<ExplorerTreeId[]>
  /** The panel that the explorer shows. It may be one whose tab is hidden. */
  activeExplorerPanel: ComputedRef<ExplorerTreeId>
  /** The row for what the active pane shows, even if it is in another panel. */
  activeExplorerRow: ComputedRef<ExplorerRowRef | null>
  /**
   * Replaces the earlier offer instead of adding to it.
   */
  offerExplorerPanels: (panels: readonly ExplorerTreeId[]) => void
  /**
   * Accepts a panel that isn't on offer, too. The choice stays stored, and `activeExplorerPanel`
   * falls back to `ai` when it is read.
   */
  setExplorerActivePanel: (panel: ExplorerTreeId) => void
  reorderExplorerPanels: (dragged: ExplorerTreeId, target: ExplorerTreeId, placement: DropPosition) => void
}

export function createExplorerPanelsSlice(
  state: AppState,
  { persistExplorerPanelLayout }: Pick<SettingsSlice, 'persistExplorerPanelLayout'>,
  workspace: Pick<WorkspaceSelectors, 'activePaneId' | 'activeTab' | 'getPaneBinding'>,
): ExplorerPanelsSlice {
  const offered = shallowRef<readonly ExplorerTreeId[]>([FALLBACK])
  return {
    explorerPanels: computed(() =>
      availableExplorerTrees(state.settings.explorerPanelLayout, state.settings).filter(id =>
        offered.value.includes(id),
      ),
    ),
    activeExplorerPanel: computed(
      () =>
        offered.value.find(
          id => id === state.explorer.activePanel && isExplorerTreeAvailable(id, state.settings),
        ) ?? FALLBACK,
    ),
    activeExplorerRow: computed<ExplorerRowRef | null>(before => {
      const binding = workspace.getPaneBinding(workspace.activePaneId.value ?? '')
      // A dashboard counts only if the active pane has no row of its own.
      const dashboardId = workspace.activeTab.value?.dashboardId
      const now =
        explorerRowForBinding(binding, state.data.projects) ??
        (dashboardId ? { panel: 'scripts', rowId: dashboardId } : null)
      // Keeps the previous object if the row is the same, so that dependents don't run again for
      // an equal value.
      return now && before?.panel === now.panel && before.rowId === now.rowId ? before : now
    }),
    offerExplorerPanels: panels => (offered.value = panels),
    setExplorerActivePanel(panel) {
      closeInbox(state)
      state.explorer.activePanel = panel
    },
    reorderExplorerPanels(dragged, target, placement) {
      // Works on the whole stored layout, so panels without a tab keep a place in the order.
      const layout = moveExplorerTree(state.settings.explorerPanelLayout, dragged, target, placement)
      void attempt(state, persistExplorerPanelLayout(layout))
    },
  }
}
