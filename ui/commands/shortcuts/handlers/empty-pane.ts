import {
  isPaneTargetOpen,
  panePalette,
  quickPaneTypes,
  runQuickPaneType,
} from '@/commands/palette/pane-palette.ts'
import { isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import type { PaneTarget } from '@/store/workspace/panes/open-pane-request.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** What fills the empty pane, or the empty tab, in which the person is. */
export const createEmptyPaneShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  const onEmpty = (act: (place: PaneTarget) => boolean) => () => {
    const tab = target.getShortcutTargetTab()
    if (!tab || isTransientTabId(tab.id)) return false
    const place = { tabId: tab.id, paneId: target.getVisiblePane()?.paneId }
    return isPaneTargetOpen(store, place) && act(place)
  }
  const quick = quickPaneTypes.map(type => [
    type.command,
    onEmpty(place => runQuickPaneType(store, place, type)),
  ])
  return {
    ...Object.fromEntries(quick),
    openAddPanePalette: onEmpty(place => {
      panePalette.openFor(place)
      return true
    }),
  }
}
