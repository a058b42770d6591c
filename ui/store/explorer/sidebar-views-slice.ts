import { computed, type ComputedRef, shallowRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import {
  activatePinnedRailView,
  addPinnedRailView,
  isPinnableRailView,
  type PinnableRailView,
  removePinnedRailView,
} from '@/model/explorer/pinned-rail.ts'
import { closeInbox } from '../inbox/triage.ts'
import { useExplorerPaneLayout } from './explorer-pane-layout.ts'
import { pinnedRailPlace } from './pinned-rail-place.ts'

export type SidebarView = 'explorer' | PinnableRailView

export interface SidebarViewsSlice {
  /** What the explorer column shows; a view that is pinned beside it doesn't show there too. */
  sidebarView: ComputedRef<SidebarView>
  /** What the pinned column shows. */
  pinnedRailShown: ComputedRef<PinnableRailView | null>
  /** The shell tells which views it can show. */
  offerRailViews: (views: readonly PinnableRailView[]) => void
  isRailViewAvailable: (view: PinnableRailView) => boolean
  isRailViewPinned: (view: PinnableRailView) => boolean
  isRailViewShown: (view: PinnableRailView) => boolean
  setSidebarView: (view: SidebarView) => void
  toggleRailView: (view: PinnableRailView) => void
  pinRailView: (view: PinnableRailView) => void
  unpinRailView: (view: PinnableRailView) => void
}

export function createSidebarViewsSlice(state: AppState): SidebarViewsSlice {
  const offered = shallowRef<readonly PinnableRailView[]>([])
  const isAvailable = (view: PinnableRailView) =>
    offered.value.includes(view) && (view !== 'gettingStarted' || !state.onboarding.checklistHidden)
  const isPinned = (view: PinnableRailView) =>
    isAvailable(view) && state.explorer.pinnedRailViews.includes(view)
  /** Where there is no room for the shelf, its views show in the explorer's column like the others. */
  const isDocked = (view: PinnableRailView) => pinnedRailPlace.fits && isPinned(view)

  const sidebarView = computed((): SidebarView => {
    const view = state.explorer.sidebarView
    return isPinnableRailView(view) && isAvailable(view) && !isDocked(view) ? view : 'explorer'
  })
  const pinnedRailShown = computed(() => {
    const { pinnedRailActive: view, pinnedRailHidden } = state.explorer
    return !pinnedRailHidden && isPinnableRailView(view) && isDocked(view) ? view : null
  })
  const isShown = (view: PinnableRailView) => sidebarView.value === view || pinnedRailShown.value === view

  function setSidebarView(view: SidebarView): void {
    if (view !== 'explorer' && !isAvailable(view)) return
    closeInbox(state)
    if (view === 'explorer') state.explorer.sidebarView = view
    else if (isDocked(view)) activatePinnedRailView(state.explorer, view)
    else {
      state.explorer.sidebarView = view
      useExplorerPaneLayout().revealFloatingExplorer()
    }
  }

  return {
    sidebarView,
    pinnedRailShown,
    offerRailViews: views => (offered.value = views),
    isRailViewAvailable: isAvailable,
    isRailViewPinned: isPinned,
    isRailViewShown: isShown,
    setSidebarView,
    toggleRailView(view) {
      // What the inbox covers isn't seen.
      if (state.inbox?.open) setSidebarView(view)
      else if (pinnedRailShown.value === view) state.explorer.pinnedRailHidden = true
      else setSidebarView(sidebarView.value === view ? 'explorer' : view)
    },
    pinRailView(view) {
      if (!isAvailable(view)) return
      addPinnedRailView(state.explorer, view)
      if (state.explorer.sidebarView === view) state.explorer.sidebarView = 'explorer'
    },
    unpinRailView(view) {
      if (!isPinned(view)) return
      removePinnedRailView(state.explorer, view)
      setSidebarView(view)
    },
  }
}
