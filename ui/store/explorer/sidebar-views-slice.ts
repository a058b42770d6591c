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
  /** The view in the explorer's column. Pinned views have a column beside it instead. */
  sidebarView: ComputedRef<SidebarView>
  pinnedRailShown: ComputedRef<PinnableRailView | null>
  offerRailViews: (views: readonly RailView[]) => void
  isRailViewAvailable: (view: RailView) => boolean
  isRailViewPinned: (view: PinnableRailView) => boolean
  isRailViewShown: (view: RailView) => boolean
  setSidebarView: (view: SidebarView) => void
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
  /**
   * Whether the view is shown in the column for pinned views. If the window has no room for that column, they are shown in the
   * explorer's column.
   */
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

  /** Whether the inbox or a full-screen pane covers the columns beside the panes. */
  const isCovered = () => !!state.inbox?.open || state.fullscreenPane !== null
  /** Whether the view is visible in the explorer's column. The column may be collapsed. */
  const isInColumn = (view: SidebarView) =>
    sidebarView.value === view && useExplorerPaneLayout().isExplorerVisible.value
  function setSidebarView(view: SidebarView): void {
    if (view !== 'explorer' && !isAvailable(view)) return
    closeInbox(state)
    // The explorer may be activated behind the inbox. When the inbox closes, the full-screen pane is shown again, so it stays.
    if (view !== 'explorer') state.fullscreenPane = null
    if (view === 'explorer') state.explorer.sidebarView = view
    else if (isDocked(view)) activatePinnedRailView(state.explorer, view)
    else {
      state.explorer.sidebarView = view
      useExplorerPaneLayout().revealFloatingExplorer()
    }
  }
  /** Opens the view. If the view is visible already, returns to the explorer. */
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
      // If the user is typing in the view when its column disappears, the view moves to the explorer's column, so that typing can
      // continue.
      if (!fits && view && pinnedRailPlace.slot?.contains(document.activeElement)) {
        state.explorer.sidebarView = view
        useExplorerPaneLayout().revealFloatingExplorer()
      }
      pinnedRailPlace.fits = fits
    },
    toggleRailView(view) {
      // If the inbox or a full-screen pane covers the view, the first press shows the view instead of hiding it.
      if (isCovered()) setSidebarView(view)
      else if (pinnedRailShown.value === view) state.explorer.pinnedRailHidden = true
      else setSidebarView(isInColumn(view) ? 'explorer' : view)
    },
    pinRailView(view) {
      if (!isAvailable(view)) return
      addPinnedRailView(state.explorer, view)
      // The view only leaves the explorer's column if the window has room for the column of pinned views.
      if (isDocked(view) && state.explorer.sidebarView === view) state.explorer.sidebarView = 'explorer'
    },
    unpinRailView(view) {
      if (!isPinned(view)) return
      // The view is shown in the explorer's column first. It then stays mounted and keeps its focus.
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
