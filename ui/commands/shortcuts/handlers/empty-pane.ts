import { isPaneTargetOpen, panePalette } from '@/commands/palette/pane-palette.ts'
import { isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import type { ShortcutHandlerGroup } from './types.ts'

export const createEmptyPaneShortcutHandlers: ShortcutHandlerGroup = (store, target) => ({
  openAddPanePalette() {
    const tab = target.getShortcutTargetTab()
    if (!tab || isTransientTabId(tab.id)) return false
    const place = { tabId: tab.id, paneId: target.getVisiblePane()?.paneId }
    if (!isPaneTargetOpen(store, place)) return false
    panePalette.openFor(place)
    return true
  },
})
