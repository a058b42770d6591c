import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf, listLayoutPanes, resolveVisiblePaneId } from '@shared/workspace/layout-tree.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { findTab, isTransientTabId, topGlance } from '@/model/workspace/tabs/tab-lookup.ts'
import type { Velmora } from '@/store/useVelmora.ts'

export interface VisiblePane {
  tab: WorkspaceTab
  paneId: string
}

/** Whether something covers the tabs and their panes: the inbox, or a pane that was opened above them. */
export const isWorkspaceCovered = ({ inboxOpen, state }: Pick<Velmora, 'inboxOpen' | 'state'>): boolean =>
  inboxOpen.value || topGlance(state) !== null
/** Shows the tabs again if something covers them, so that the effect of a command there is visible. */
export function showWorkspace(store: Pick<Velmora, 'activateTab' | 'inboxOpen' | 'state'>): void {
  if (isWorkspaceCovered(store)) store.activateTab(store.state.activeTabId)
}

/** The tab and pane on which commands act. They may be in the workspace, above it, or in the inbox. */
export interface ShortcutTarget {
  getShortcutTargetTab: () => WorkspaceTab | null
  getActivePaneId: () => string | null
  /** Returns the active pane. If that is in a stack, returns the pane that the stack shows. */
  getVisiblePane: () => VisiblePane | null
  /**
   * Returns the active pane, or null if it is in the inbox or above the workspace. Only panes in the workspace can be moved or
   * split.
   */
  getWorkspacePane: () => VisiblePane | null
  /** Calls `act` with the active pane. Returns false if there is none. */
  withActivePane: (act: (paneId: string) => boolean) => boolean
  /** Calls `act` with the active pane if its script can be run, restarted or stopped now. Otherwise returns false. */
  withPaneScriptAction: (action: 'run' | 'restart' | 'stop', act: (paneId: string) => boolean) => boolean
  getActiveBinding: () => PaneBinding | null
  getActivePaneProjectId: () => string | null
}

export function createShortcutTarget(store: Velmora): ShortcutTarget {
  const { state } = store

  function getShortcutTargetTab(): WorkspaceTab | null {
    const transient = state.focusedTransientTabId && findTab(state, state.focusedTransientTabId)
    // The inbox covers the panes in the tabs, so commands must not change them.
    if (!transient && store.inboxOpen.value) return null
    return transient || topGlance(state)?.tab || findTab(state, state.activeTabId) || null
  }
  function getActivePaneId(): string | null {
    const tab = getShortcutTargetTab()
    if (!tab) return null
    return state.focusedPaneByTab[tab.id] ?? listLayoutPanes(tab.root)[0]?.id ?? null
  }
  function getVisiblePane(): VisiblePane | null {
    const tab = getShortcutTargetTab()
    const paneId = tab && resolveVisiblePaneId(tab.root, getActivePaneId())
    return paneId ? { tab, paneId } : null
  }
  function getActiveBinding(): PaneBinding | null {
    const pane = getVisiblePane()
    return (pane && findLeaf(pane.tab.root, pane.paneId)?.binding) ?? null
  }
  const withActivePane: ShortcutTarget['withActivePane'] = act => {
    const paneId = getVisiblePane()?.paneId
    return !!paneId && act(paneId)
  }

  return {
    getShortcutTargetTab,
    getActivePaneId,
    getVisiblePane,
    getWorkspacePane() {
      const pane = getVisiblePane()
      return pane && !isTransientTabId(pane.tab.id) ? pane : null
    },
    withActivePane,
    withPaneScriptAction: (action, act) =>
      withActivePane(paneId => {
        const binding = getActiveBinding()
        if (binding?.kind !== 'script' && binding?.kind !== 'customScript') return false
        const key = getBindingRuntimeKey(binding, paneId)
        const isRunning = store.getScriptDisplayStatus(key) === 'running' || store.isScriptRestarting(paneId)
        if (action === 'run' ? isRunning && !store.isScriptStopping(paneId) : !isRunning) return false
        return (action !== 'stop' || !!state.terminalPanes[paneId]) && act(paneId)
      }),
    getActiveBinding,
    getActivePaneProjectId: () => store.getProjectForBinding(getActiveBinding())?.id ?? null,
  }
}
