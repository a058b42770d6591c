/*
 * Keeps the back and forward lists of visited tabs and panes in the app state, each with its
 * latest location at the end. A move made by the user goes through `recordNavigation`, which
 * empties the forward list. Going back or forward takes a location with `popLocation`, shows it,
 * and then hands the one that was left to `pushLocation`. Both calls compare with the location
 * shown at that moment, so they must follow the switch.
 */
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { NavigationEntry as Location } from '@/model/workspace/state.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'

const MAX_ENTRIES = 100

export type Direction = 'back' | 'forward'

export interface NavigationHistory {
  currentLocation: () => Location | null
  /** Call after showing another pane, with the location that was shown before. */
  recordNavigation: (previous: Location | null) => void
  pruneNavigationHistory: () => void
  canNavigate: (direction: Direction) => boolean
  /**
   * Removes the latest location from the history and returns it. Skips locations that no longer exist or that `isWanted` rejects.
   */
  popLocation: (direction: Direction, isWanted?: (location: Location) => boolean) => Location | null
  /** Call after going back or forward. Adds the location that was left to the opposite list. */
  pushLocation: (direction: Direction, location: Location | null) => void
}

const same = (a: Location | null | undefined, b: Location | null | undefined) =>
  a?.tabId === b?.tabId && a?.paneId === b?.paneId

export function createNavigationHistory(state: AppState): NavigationHistory {
  // This object is held by reference: its lists may be replaced, but a new
  // `state.navigationHistory` would go unnoticed here.
  const { navigationHistory: lists } = state

  function currentLocation(): Location | null {
    const tab = findWorkspaceTab(state, state.activeTabId)
    return tab ? { tabId: tab.id, paneId: getPreferredPaneId(state, tab) } : null
  }
  function exists({ tabId, paneId }: Location): boolean {
    const tab = findWorkspaceTab(state, tabId)
    return !!tab && (paneId === null || findLeaf(tab.root, paneId) !== null)
  }
  function reachable(list: readonly Location[]): Location[] {
    const here = currentLocation()
    // Repeats are dropped after the first filter, because removing a location can make two equal
    // ones adjacent: A, B, A becomes A once B is closed.
    return list
      .filter(location => exists(location) && !same(location, here))
      .filter((location, i, all) => !same(location, all[i - 1]))
      .slice(-MAX_ENTRIES)
  }
  function pushLocation(direction: Direction, location: Location | null): void {
    if (location) lists[direction] = [...lists[direction], location]
    pruneNavigationHistory()
  }
  function pruneNavigationHistory(): void {
    lists.back = reachable(lists.back)
    lists.forward = reachable(lists.forward)
  }
  return {
    currentLocation,
    pruneNavigationHistory,
    pushLocation,
    // Doesn't consider `isWanted`, so `popLocation` may still return null.
    canNavigate: direction => reachable(lists[direction]).length > 0,
    recordNavigation(previous) {
      if (!previous || !exists(previous) || same(previous, currentLocation())) return
      lists.forward = []
      pushLocation('back', previous)
    },
    popLocation(direction, isWanted = () => true) {
      const list = reachable(lists[direction])
      const location = list.findLast(isWanted) ?? null
      // Later locations that `isWanted` rejected stay in the list.
      lists[direction] = list.filter(other => other !== location)
      return location
    },
  }
}
