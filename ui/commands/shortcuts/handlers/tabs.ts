import { otherTabIds, tabIdsToTheRight } from '@/model/workspace/tabs/tabs.ts'
import { listAvailableWorkspaceTemplates } from '@/model/workspace/templates.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { isInPane } from '@/commands/shortcuts/pane-keyboard.ts'
import { areShortcutsBlockedByModal } from '../modal-tracker.ts'
import { useTabRenameHandles } from '../registries.ts'
import { isWorkspaceCovered, showWorkspace } from '../shortcut-target.ts'
import {
  handledAction,
  workspaceAction,
  type ShortcutHandlerGroup,
  type ShortcutHandlerMap,
} from './types.ts'

export const createWorkspaceTabShortcutHandlers: ShortcutHandlerGroup = store => {
  const { state, visibleTabs: tabs } = store
  const activeIndex = () => tabs.value.findIndex(({ id }) => id === state.activeTabId)

  const goTo = (place: number) => () => {
    const tab = tabs.value.at(place)
    if (!tab) return false
    if (tab.id !== state.activeTabId || isWorkspaceCovered(store)) {
      store.activateTab(tab.id)
      return true
    }
    // The tab is active already. If a list beside it has the focus, the focus returns to the pane.
    const paneId = store.activePaneId.value
    if (!paneId || isInPane(document.activeElement, paneId)) return false
    store.requestPaneFocus(paneId)
    return true
  }
  const step = (by: 1 | -1) => () => {
    const index = activeIndex()
    return index >= 0 && goTo((index + by) % tabs.value.length)()
  }
  const move = (by: 1 | -1) => () => {
    const index = activeIndex()
    const neighbour = index < 0 || index + by < 0 ? undefined : tabs.value[index + by]
    if (!neighbour) return false
    const side = by > 0 ? 'after' : 'before'
    return workspaceAction(store, () => store.reorderTabs(state.activeTabId, neighbour.id, side))()
  }
  /** Creates a handler that opens a pane. It does nothing while a dialog is open, because nobody would see the new pane. */
  const newPane = (open: () => unknown) => () =>
    !areShortcutsBlockedByModal() && state.data.projects.length > 0 && handledAction(store, open)()
  const numbered: ShortcutHandlerMap = {}
  for (const n of [1, 2, 3, 4, 5, 6, 7, 8] as const) numbered[`goToWorkspaceTab${n}`] = goTo(n - 1)

  return {
    ...numbered,
    goToLastWorkspaceTab: goTo(-1),
    nextWorkspaceTab: step(1),
    previousWorkspaceTab: step(-1),
    nextWorkspaceTabAlt: step(1),
    previousWorkspaceTabAlt: step(-1),
    moveWorkspaceTabLeft: move(-1),
    moveWorkspaceTabRight: move(1),
    cycleRecentTabsForward: handledAction(store, () => store.cycleRecentTabs('forward')),
    cycleRecentTabsBackward: handledAction(store, () => store.cycleRecentTabs('backward')),
    navigateBack: () => store.canNavigateBack() && handledAction(store, store.navigateBack)(),
    navigateForward: () => store.canNavigateForward() && handledAction(store, store.navigateForward)(),
    newTerminalInActiveTab: newPane(store.newTerminalInActiveTab),
    newAiPaneInActiveTab: newPane(store.newAiPaneInActiveTab),
    newAiPaneInDedicatedTab: newPane(store.newAiPaneInDedicatedTab),
    renameWorkspaceTab() {
      showWorkspace(store)
      return useTabRenameHandles().get('workspace')?.requestTabRename(state.activeTabId) ?? false
    },
    duplicateWorkspaceTab: () =>
      !!tabs.value[activeIndex()]?.root &&
      workspaceAction(store, () => store.duplicateTab(state.activeTabId))(),
    saveWorkspaceAsTemplate: () =>
      !!store.activeTab.value?.root && workspaceAction(store, () => store.promptSaveTemplate())(),
    applyWorkspaceTemplate: () =>
      listAvailableWorkspaceTemplates(state, isRemoteControlClient()).length > 0 &&
      workspaceAction(store, () => store.promptApplyTemplate())(),
    closeOtherWorkspaceTabs: () =>
      otherTabIds(tabs.value, state.activeTabId).length > 0 &&
      workspaceAction(store, () => store.closeOtherTabs(state.activeTabId))(),
    closeWorkspaceTabsToRight: () =>
      tabIdsToTheRight(tabs.value, state.activeTabId).length > 0 &&
      workspaceAction(store, () => store.closeTabsToTheRight(state.activeTabId))(),
    toggleWorkspaceTabRail() {
      if (state.settings.tabStripPosition === 'top') return false
      return workspaceAction(store, () => {
        state.settingsDraft.tabRailCollapsed = !state.settingsDraft.tabRailCollapsed
      })()
    },
  }
}
