import type { PipelineChannel } from '@shared/extensions/permissions.ts'
import { computed, type ComputedRef, shallowRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import {
  activatePinnedRailView,
  addPinnedRailView,
  isPinnableRailView,
  type PinnableRailView,
  isRailView,
  type RailView,
  removePinnedRailView,
} from '@/model/explorer/pinned-rail.ts'
import { type ExtensionPanel, isExtensionPanelAvailable } from '@/model/extensions/rail-entries.ts'
import { isPipelinesPanelAvailable } from '@/model/extensions/pipeline-buttons.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { useLayoutMode } from '../app/layout-mode.ts'
import { closeInbox } from '../inbox/triage.ts'
import { useExplorerPaneLayout } from './explorer-pane-layout.ts'
import { pinnedRailPlace } from './pinned-rail-place.ts'

export type SidebarView = 'explorer' | RailView

export interface SidebarViewsSlice {
  /** What the explorer column shows; a view that is pinned beside it doesn't show there too. */
  sidebarView: ComputedRef<SidebarView>
  /** What the pinned column shows. */
  pinnedRailShown: ComputedRef<PinnableRailView | null>
  /** The shell tells which views it can show. */
  offerRailViews: (views: readonly RailView[]) => void
  isRailViewAvailable: (view: RailView) => boolean
  isRailViewPinned: (view: PinnableRailView) => boolean
  isRailViewShown: (view: RailView) => boolean
  setSidebarView: (view: SidebarView) => void
  /** Whether the window is wide enough for the shelf. */
  setShelfRoom: (fits: boolean) => void
  toggleRailView: (view: PinnableRailView) => void
  pinRailView: (view: PinnableRailView) => void
  unpinRailView: (view: PinnableRailView) => void
  toggleExtensionPanel: (panel: ExtensionPanel) => void
  pipelinesPanelAvailable: (channel: PipelineChannel) => boolean
  openPipelinesPanel: (channel: PipelineChannel) => void
  togglePipelinesPanel: (channel: PipelineChannel) => void
}

export function createSidebarViewsSlice(state: AppState): SidebarViewsSlice {
  const offered = shallowRef<readonly RailView[]>([])
  const { isDesktop } = useLayoutMode()
  const pipelinesPanelAvailable = (channel: PipelineChannel) =>
    isPipelinesPanelAvailable(state, channel, {
      isDesktop: isDesktop.value,
      isRemoteControlClient: isRemoteControlClient(),
    })
  const isHere: { readonly [V in RailView]?: () => boolean } = {
    gettingStarted: () => !state.onboarding.checklistHidden,
    extension: () => isExtensionPanelAvailable(state, state.explorer.extensionPanel),
    pipelines: () => pipelinesPanelAvailable(state.explorer.pipelinesChannel),
  }
  const isAvailable = (view: RailView) => offered.value.includes(view) && (isHere[view]?.() ?? true)
  const isPinned = (view: PinnableRailView) =>
    isAvailable(view) && state.explorer.pinnedRailViews.includes(view)
  /** Where there is no room for the shelf, its views show in the explorer's column like the others. */
  const isDocked = (view: RailView): view is PinnableRailView =>
    pinnedRailPlace.fits && isPinnableRailView(view) && isPinned(view)

  const sidebarView = computed((): SidebarView => {
    const view = state.explorer.sidebarView
    return isRailView(view) && isAvailable(view) && !isDocked(view) ? view : 'explorer'
  })
  const pinnedRailShown = computed(() => {
    const { pinnedRailActive: view, pinnedRailHidden } = state.explorer
    return !pinnedRailHidden && isPinnableRailView(view) && isDocked(view) ? view : null
  })
  const isShown = (view: RailView) => sidebarView.value === view || pinnedRailShown.value === view

  /** By the inbox, or by a pane that fills the window. */
  const isCovered = () => !!state.inbox?.open || state.fullscreenPane !== null
  /** The column may be hidden itself. */
  const isInColumn = (view: SidebarView) =>
    sidebarView.value === view && useExplorerPaneLayout().isExplorerVisible.value
  function setSidebarView(view: SidebarView): void {
    if (view !== 'explorer' && !isAvailable(view)) return
    closeInbox(state)
    // The explorer is also made ready behind the inbox, which leads back to that pane.
    if (view !== 'explorer') state.fullscreenPane = null
    if (view === 'explorer') state.explorer.sidebarView = view
    else if (isDocked(view)) activatePinnedRailView(state.explorer, view)
    else {
      state.explorer.sidebarView = view
      useExplorerPaneLayout().revealFloatingExplorer()
    }
  }
  /** Goes back to the explorer from what is in front of the person already. */
  function toggle(view: RailView, isSame: boolean, choose: () => unknown): void {
    if (isSame && isInColumn(view) && !isCovered()) return setSidebarView('explorer')
    choose()
    setSidebarView(view)
  }

  return {
    sidebarView,
    pinnedRailShown,
    offerRailViews: views => (offered.value = views),
    isRailViewAvailable: isAvailable,
    isRailViewPinned: isPinned,
    isRailViewShown: isShown,
    setSidebarView,
    setShelfRoom(fits) {
      const view = pinnedRailShown.value
      // With the focus in it, the view goes on in the explorer's column.
      if (!fits && view && pinnedRailPlace.slot?.contains(document.activeElement)) {
        state.explorer.sidebarView = view
        useExplorerPaneLayout().revealFloatingExplorer()
      }
      pinnedRailPlace.fits = fits
    },
    toggleRailView(view) {
      // What is covered isn't seen.
      if (isCovered()) setSidebarView(view)
      else if (pinnedRailShown.value === view) state.explorer.pinnedRailHidden = true
      else setSidebarView(isInColumn(view) ? 'explorer' : view)
    },
    pinRailView(view) {
      if (!isAvailable(view)) return
      addPinnedRailView(state.explorer, view)
      // Without room for the shelf it goes on in the column.
      if (isDocked(view) && state.explorer.sidebarView === view) state.explorer.sidebarView = 'explorer'
    },
    unpinRailView(view) {
      if (!isPinned(view)) return
      // Before it leaves the shelf, so that the view is shown all the time and keeps its focus.
      state.explorer.sidebarView = view
      removePinnedRailView(state.explorer, view)
      setSidebarView(view)
    },
    toggleExtensionPanel(panel) {
      if (!isExtensionPanelAvailable(state, panel)) return
      const shown = state.explorer.extensionPanel
      const isSame = shown?.extensionId === panel.extensionId && shown.railItemId === panel.railItemId
      toggle('extension', isSame, () => (state.explorer.extensionPanel = { ...panel }))
    },
    pipelinesPanelAvailable,
    openPipelinesPanel(channel) {
      if (!pipelinesPanelAvailable(channel)) return
      state.explorer.pipelinesChannel = channel
      setSidebarView('pipelines')
    },
    togglePipelinesPanel(channel) {
      if (pipelinesPanelAvailable(channel))
        toggle(
          'pipelines',
          state.explorer.pipelinesChannel === channel,
          () => (state.explorer.pipelinesChannel = channel),
        )
    },
  }
}
