import { findLayoutNode, findLeaf, findStackOfPane } from '@shared/workspace/layout-tree.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { frontPaneOver, listOverlayReturnChain } from '@/model/workspace/panes/pane-foreground.ts'
import { findTab, getTab, isGlanceTabId, isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import { useLayoutMode } from '../../app/layout-mode.ts'
import { closeInbox } from '../../inbox/triage.ts'
import type { DashboardSaves } from './dashboard-saves.ts'
import { showStackMember } from './layout-changes.ts'
import type { NavigationHistory } from './navigation-history.ts'
import { shownPane } from './shown-pane.ts'
import type { SpaceTabs } from './space-tabs.ts'

interface FocusOptions {
  skipNavigationHistory?: boolean
  /** The tab is activated with Ctrl+Tab. The order of tabs stays the same until Ctrl is released. */
  fromCycle?: boolean
  /** Activates the pane without moving the keyboard focus, for example away from a pressed button. */
  keepKeyboard?: boolean
  /** The tab is only activated because the one before was closed. The inbox then stays open. */
  isLeftOver?: boolean
}

export interface TabFocus {
  selectTab: (tabId: string, options?: FocusOptions) => void
  activateTab: (tabId: string, options?: FocusOptions) => void
  focusPane: (tabId: string, paneId: string, options?: FocusOptions) => void
  /** Moves the keyboard focus into the pane. If another pane lies above it, that one gets the focus. */
  requestPaneFocus: (paneId: string) => void
  togglePaneFullscreen: (tabId: string, paneId: string) => void
  exitPaneFullscreen: () => void
  exitFullscreenBeforeTabMutation: (tabId: string) => void
  validateFullscreenPane: () => void
  normalizeRecentTabIds: () => void
  /** Call after a tab was removed. If it was the active one, activates another tab near `index`, where it was. */
  syncActiveTabAfterRemoval: (removedTabId: string, index: number) => void
}

export function createTabFocus(
  state: AppState,
  { changeLayout }: DashboardSaves,
  navigation: NavigationHistory,
  spaces: SpaceTabs,
): TabFocus {
  const { isMobile } = useLayoutMode()
  let focusCounter = 0
  /** The pane that was last focused outside of the tabs, in a pane shown above others. */
  let transientPaneId = ''

  function normalizeRecentTabIds(): void {
    const ids = state.tabs.map(({ id }) => id)
    const known = state.recentTabIds.filter(id => ids.includes(id))
    const first = ids.filter(id => id === state.activeTabId)
    state.recentTabIds = [...new Set([...first, ...known, ...ids])]
    const cycle = state.recentTabCycle
    if (!cycle) return
    const kept = cycle.ids.filter(id => ids.includes(id))
    state.recentTabCycle = kept.length
      ? { ...cycle, ids: kept, index: cycle.index < kept.length ? cycle.index : 0 }
      : null
  }
  function requestPaneFocus(wanted: string): void {
    const { paneId } = frontPaneOver(state, { tabId: '', paneId: wanted })
    // On a phone, the on-screen keyboard would open and cover half of the page.
    if (!isMobile.value) state.paneFocusRequest = { paneId, token: ++focusCounter }
  }

  function selectTab(
    tabId: string,
    { skipNavigationHistory, fromCycle, isLeftOver }: FocusOptions = {},
  ): void {
    if (isTransientTabId(tabId)) return
    if (!isLeftOver) {
      closeInbox(state)
      // A pane above another tab isn't in front any more. Commands would otherwise still act in its project.
      state.focusedTransientTabId = null
    }
    const previous = skipNavigationHistory ? null : navigation.currentLocation()
    if (state.activeTabId !== tabId) {
      spaces.switchForTab(tabId)
      state.fullscreenPane = null
      if (!fromCycle) state.recentTabCycle = null
    }
    state.activeTabId = tabId
    normalizeRecentTabIds()
    navigation.recordNavigation(previous)
  }
  function focusPane(tabId: string, paneId: string, options: FocusOptions = {}): void {
    if (isTransientTabId(tabId)) {
      if (isGlanceTabId(tabId)) closeInbox(state)
      const changed = state.focusedTransientTabId !== tabId || transientPaneId !== paneId
      if (changed && !options.keepKeyboard) requestPaneFocus(paneId)
      // If the pane lies above another one, the lowest pane becomes the tab's focused pane.
      const host = listOverlayReturnChain(state, { tabId, paneId }).at(-1)!
      if (!isTransientTabId(host.tabId)) {
        state.focusedPaneByTab[host.tabId] = host.paneId
        selectTab(host.tabId, options)
      }
      state.focusedTransientTabId = tabId
      transientPaneId = paneId
      return
    }
    state.focusedTransientTabId = null
    const previous = options.skipNavigationHistory ? null : navigation.currentLocation()
    selectTab(tabId, { ...options, skipNavigationHistory: true })
    const tab = getTab(state, tabId)
    const changed = state.focusedPaneByTab[tabId] !== paneId
    state.focusedPaneByTab[tabId] = paneId
    const stack = findStackOfPane(tab.root, paneId)
    if (stack) changeLayout(tab, showStackMember(tab.root!, stack.id, paneId))
    if (state.fullscreenPane?.tabId === tabId) state.fullscreenPane.paneId = paneId
    if (changed && !options.keepKeyboard) requestPaneFocus(paneId)
    navigation.recordNavigation(previous)
    // If the focus moves automatically, for example because a tab closes, that doesn't count as a visit.
    if (!options.skipNavigationHistory) shownPane.value = { tabId, paneId }
  }
  function activateTab(tabId: string, options?: FocusOptions): void {
    const paneId = getPreferredPaneId(state, getTab(state, tabId))
    if (paneId) focusPane(tabId, paneId, options)
    else selectTab(tabId, options)
  }

  return {
    selectTab,
    activateTab,
    focusPane,
    requestPaneFocus,
    normalizeRecentTabIds,
    togglePaneFullscreen(tabId, paneId) {
      const root = isTransientTabId(tabId) ? null : (findTab(state, tabId)?.root ?? null)
      if (!findLeaf(root, paneId)) return
      const isFullscreen = state.fullscreenPane?.tabId === tabId && state.fullscreenPane.paneId === paneId
      if (!isFullscreen) focusPane(tabId, paneId)
      state.fullscreenPane = isFullscreen ? null : { tabId, paneId }
    },
    exitPaneFullscreen: () => (state.fullscreenPane = null),
    exitFullscreenBeforeTabMutation(tabId) {
      if (state.fullscreenPane?.tabId === tabId) state.fullscreenPane = null
    },
    validateFullscreenPane() {
      const { fullscreenPane: pane, activeTabId } = state
      const root = pane?.tabId === activeTabId ? findTab(state, activeTabId)?.root : null
      if (!pane || !findLayoutNode(root ?? null, pane.paneId)) state.fullscreenPane = null
    },
    syncActiveTabAfterRemoval(removedTabId, index) {
      spaces.ensureSpaceTab()
      const stays = state.activeTabId !== removedTabId && findTab(state, state.activeTabId)
      if (!stays) {
        const isVisible = (tabId: string) => spaces.isTabVisible(tabId)
        const last = navigation.popLocation('back', ({ tabId }) => isVisible(tabId))
        const before = state.tabs.slice(0, index).findLast(({ id }) => isVisible(id))
        const next = last?.tabId ?? (before ?? spaces.visibleTabs.value[0])?.id
        const options = { skipNavigationHistory: true, isLeftOver: true, keepKeyboard: !!state.inbox?.open }
        if (last?.paneId) focusPane(last.tabId, last.paneId, options)
        else if (next) activateTab(next, options)
      }
      normalizeRecentTabIds()
      navigation.pruneNavigationHistory()
    },
  }
}
