import {
  isPaneTargetOpen,
  panePalette,
  quickPaneTypes,
  runQuickPaneType,
} from '@/commands/palette/pane-palette.ts'
import type { PaneTarget } from '@/store/workspace/open-pane.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** What fills the empty pane, or the empty tab, in which the person is. */
export const emptyPaneHandlers: ShortcutHandlerGroup = store => {
  const onEmpty = (act: (target: PaneTarget) => boolean) => () => {
    const target = { tabId: store.state.activeTabId, paneId: store.activePaneId.value ?? undefined }
    return isPaneTargetOpen(store, target) && act(target)
  }
  const quick = quickPaneTypes.map(type => [
    type.command,
    onEmpty(target => runQuickPaneType(store, target, type)),
  ])
  return {
    ...Object.fromEntries(quick),
    openAddPanePalette: onEmpty(target => {
      panePalette.openFor(target)
      return true
    }),
  }
}
