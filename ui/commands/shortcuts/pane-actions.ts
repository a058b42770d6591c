import { findStackOfPane } from '@shared/workspace/layout-tree.ts'
import { panePalette } from '@/commands/palette/pane-palette.ts'
import type { PaneAction } from '@/model/workspace/panes/pane-action.ts'
import type { PaneHost } from '@/model/workspace/panes/pane-host.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { usePaneRenameHandles } from './registries.ts'

function openPanePalette(store: Velmora, tabId: string, paneId: string): void {
  panePalette.openFor({ tabId, paneId, replace: !!store.getPaneBinding(paneId) })
}

/** Moves a pane out of its stack, so that both are side by side. Returns false if the pane is in no stack. */
export function movePaneOutOfStack(
  store: Velmora,
  tabId: string,
  paneId: string,
  zone: 'right' | 'bottom',
): boolean {
  const stack = findStackOfPane(findTab(store.state, tabId)?.root ?? null, paneId)
  const other = stack?.panes.find(({ id }) => id !== paneId)
  if (other) store.movePaneOnTab(tabId, paneId, other.id, zone)
  return !!other
}

/** Runs an action from a pane's menu. Rejects on failure. */
export async function executePaneAction(
  store: Velmora,
  host: PaneHost,
  tabId: string,
  paneId: string,
  action: PaneAction,
): Promise<void> {
  const stack = findStackOfPane(findTab(store.state, tabId)?.root ?? null, paneId)
  const stacked = stack?.panes.map(({ id }) => id) ?? []
  switch (action.type) {
    case 'rename':
      usePaneRenameHandles().get(paneId)?.rename()
      return
    case 'promoteGlance':
      if (host.kind === 'detached') await host.promote()
      return
    case 'close':
      if (host.kind === 'detached' && host.back) await host.back()
      else void store.closeTabPane(tabId, paneId)
      return
    case 'toggleFullscreen':
      // In full screen, the tabs of a stack stay visible, so this may be chosen for another pane. It then ends full screen, too.
      if (store.state.fullscreenPane?.tabId === tabId) return store.exitPaneFullscreen()
      return store.togglePaneFullscreen(tabId, paneId)
    case 'split':
      return store.splitTabPane(tabId, paneId, action.direction)
    case 'newStackTab':
      return store.newEmptyStackTab(tabId, paneId)
    case 'replacePane':
      return openPanePalette(store, tabId, paneId)
    case 'moveToTab':
      if (action.tabId) return store.movePaneToTab(tabId, paneId, action.tabId)
      return store.movePaneToNewTab(tabId, paneId)
    case 'clearPane':
      return store.clearPaneScript(tabId, paneId)
    case 'moveOutOfStack':
      movePaneOutOfStack(store, tabId, paneId, action.zone)
      return
    case 'closeOthers':
      return store.closeTabPanes(
        tabId,
        stacked.filter(id => id !== paneId),
      )
    case 'closeToRight':
      return store.closeTabPanes(tabId, stacked.slice(stacked.indexOf(paneId) + 1))
  }
}
