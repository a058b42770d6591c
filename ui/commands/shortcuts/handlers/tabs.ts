import { tabRenameRequest } from '../registries.ts'
import { handled, type ShortcutHandlerGroup, type ShortcutHandlers } from './types.ts'

const NUMBERED = 8

export const tabHandlers: ShortcutHandlerGroup = store => {
  const { state, visibleTabs: tabs } = store
  const activeIndex = () => tabs.value.findIndex(({ id }) => id === state.activeTabId)

  const goTo = (position: () => number) => () => {
    const tab = tabs.value.at(position())
    if (!tab || tab.id === state.activeTabId) return false
    store.activateTab(tab.id)
    return true
  }
  const move = (step: 1 | -1) => () => {
    const index = activeIndex()
    const neighbour = index + step < 0 ? undefined : tabs.value[index + step]
    if (!neighbour) return false
    store.reorderTabs(state.activeTabId, neighbour.id, step > 0 ? 'after' : 'before')
    return true
  }
  const numbered: ShortcutHandlers = {}
  for (let n = 0; n < NUMBERED; n++) numbered[`goToWorkspaceTab${n + 1}`] = goTo(() => n)

  return {
    ...numbered,
    goToLastWorkspaceTab: goTo(() => -1),
    nextWorkspaceTab: goTo(() => (activeIndex() + 1) % tabs.value.length),
    previousWorkspaceTab: goTo(() => activeIndex() - 1),
    moveWorkspaceTabLeft: move(-1),
    moveWorkspaceTabRight: move(1),
    cycleRecentTabsForward: handled(store, () => store.cycleRecentTabs('forward')),
    cycleRecentTabsBackward: handled(store, () => store.cycleRecentTabs('backward')),
    navigateBack: () => store.canNavigateBack() && handled(store, store.navigateBack)(),
    navigateForward: () => store.canNavigateForward() && handled(store, store.navigateForward)(),
    newTerminalInActiveTab: () =>
      state.data.projects.length > 0 && handled(store, store.newTerminalInActiveTab)(),
    renameWorkspaceTab() {
      tabRenameRequest.value++
      return true
    },
    duplicateWorkspaceTab: () =>
      !!store.activeTab.value?.root && handled(store, () => store.duplicateTab(state.activeTabId))(),
    closeOtherWorkspaceTabs: () =>
      tabs.value.length > 1 && handled(store, () => store.closeOtherTabs(state.activeTabId))(),
    closeWorkspaceTabsToRight: () =>
      activeIndex() < tabs.value.length - 1 &&
      handled(store, () => store.closeTabsToTheRight(state.activeTabId))(),
    toggleWorkspaceTabRail() {
      if (state.settings.tabStripPosition === 'top') return false
      state.settingsDraft.tabRailCollapsed = !state.settingsDraft.tabRailCollapsed
      return true
    },
  }
}
