import { EXPLORER_TREE_IDS, type ExplorerTreeId } from '@shared/explorer-trees.ts'
import { nextTick } from 'vue'
import { nextExplorerTree } from '@/model/explorer/explorer-trees.ts'
import { isPinnableRailView } from '@/model/explorer/pinned-rail.ts'
import { announce } from '@/platform/announcer.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { pinnedRailPlace } from '@/store/explorer/pinned-rail-place.ts'
import { type ExplorerRowVerb, explorerTreeShortcutActions } from '@/model/explorer/row-verbs.ts'
import { actOn } from '../command-offer.ts'
import { findFocusedExplorerTree, useExplorerTreeRegistry } from '../registries.ts'
import { isWorkspaceCovered, showWorkspace } from '../shortcut-target.ts'
import { handledAction, type ShortcutHandler, type ShortcutHandlerGroup } from './types.ts'

/** How many frames to wait for a panel. When it is first shown, its code and rows must be loaded. */
const MOST_FRAMES = 60

/**
 * Focuses the first element that matches. Selectors at the beginning of the list are preferred. Returns false if that isn't
 * possible yet.
 */
function focusFirstMatching(root: Element | null | undefined, selectors: readonly string[]): boolean {
  const first = selectors.map(selector => root?.querySelector<HTMLElement>(selector)).find(Boolean)
  first?.focus()
  return !!first && document.activeElement === first
}

export const createPanelFocusShortcutHandlers: ShortcutHandlerGroup = store => {
  const explorer = useExplorerPaneLayout()

  let newest = 0
  const goToTree = (...way: Parameters<typeof focusTree>) => void focusTree(...way)
  async function focusTree(panel: ExplorerTreeId, how: 'focus' | 'revealActive'): Promise<void> {
    const request = ++newest
    // After the start, a pane may still be loading. It must not take the focus back afterwards.
    store.state.paneFocusRequest = null
    store.setSidebarView('explorer')
    // A full-screen pane hides the explorer. Without leaving full screen, keys would act on rows that nobody sees.
    store.exitPaneFullscreen()
    store.setExplorerActivePanel(panel)
    explorer.revealFloatingExplorer()
    await nextTick()
    const findPanel = () => document.querySelector<HTMLElement>(`[data-explorer-panel="${panel}"]`)
    for (let frame = 0; frame < MOST_FRAMES && request === newest; frame++) {
      const tree = useExplorerTreeRegistry().get(panel)
      if (tree) return tree[how]()
      // An empty panel has no list to focus, but a message with buttons. A message that the panel is loading is left out: it soon
      // disappears, and the focus would then go to a terminal or prompt.
      const shown = findPanel()
      if (focusFirstMatching(shown, ['button:enabled', '[tabindex]:not([aria-busy])'])) return
      await new Promise(requestAnimationFrame)
    }
    if (request === newest) announce(findPanel()?.innerText.replace(/\n+/g, '. ') ?? '')
  }
  const focusPanel = (find: () => ExplorerTreeId | null) => () => {
    const panel = find()
    if (!panel || !store.explorerPanels.value.includes(panel)) return false
    goToTree(panel, 'focus')
    return true
  }
  const focusHandlers = Object.fromEntries(
    EXPLORER_TREE_IDS.map((panel): [string, ShortcutHandler] => [
      `focusExplorer${panel[0]!.toUpperCase()}${panel.slice(1)}Tree`,
      focusPanel(() => panel),
    ]),
  )

  return {
    focusPinnedRail() {
      const view = store.state.explorer.pinnedRailActive
      if (!isPinnableRailView(view) || !store.isRailViewPinned(view)) return false
      store.setSidebarView(view)
      if (view === 'ai') store.railComposerFocusPending.value = true
      else
        void nextTick(() => {
          const shown = pinnedRailPlace.slot?.querySelector(':scope > :not([inert])')
          focusFirstMatching(shown, ['button:enabled', '[tabindex="0"]'])
        })
      return true
    },
    toggleExplorer() {
      // If the inbox or another pane only covers the explorer, the shortcut shows the explorer instead of collapsing it.
      const isOnlyCovered = isWorkspaceCovered(store) && !explorer.explorerCollapsed.value
      showWorkspace(store)
      if (!isOnlyCovered) explorer.toggleExplorerCollapsed()
      return true
    },
    ...focusHandlers,
    cycleExplorerTrees: focusPanel(() =>
      nextExplorerTree(store.activeExplorerPanel.value, store.explorerPanels.value),
    ),
    revealActiveInExplorer: actOn(
      () => {
        const row = store.activeExplorerRow.value
        return row && store.explorerPanels.value.includes(row.panel) && row
      },
      ({ panel }) => goToTree(panel, 'revealActive'),
      { obstacle: 'The explorer has no row for this pane' },
    ),
  }
}

export const createExplorerTreeShortcutHandlers: ShortcutHandlerGroup = store => {
  const onRow = (verb: ExplorerRowVerb) => () => findFocusedExplorerTree()?.actOnRow(verb) ?? false

  const rowHandlers = Object.fromEntries(
    Object.entries(explorerTreeShortcutActions).map(([verb, command]) => [
      command,
      onRow(verb as ExplorerRowVerb),
    ]),
  )

  /** Presses the button that an empty panel has for creating the first item. */
  function pressFirstStep(): boolean {
    const panel = document.activeElement?.closest('[data-explorer-panel]')
    const button = panel?.querySelector<HTMLElement>('[data-first-step] button')
    button?.click()
    return !!button
  }

  return {
    refreshExplorerTree() {
      const refresh = findFocusedExplorerTree()?.refresh
      return !!refresh && handledAction(store, refresh)()
    },
    ...rowHandlers,
    newExplorerProjectItem: () => onRow('newItem')() || pressFirstStep(),
  }
}
