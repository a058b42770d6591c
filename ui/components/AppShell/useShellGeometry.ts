/*
 * Turns the measured shell width, the settings and the explorer's state into the CSS variables and
 * the shelf sizes. The values build on each other: the shell without the rail gives the room
 * beside it, that room limits the explorer's share, and all of them go into the fit of the pinned
 * rail. The result is also handed to setShelfRoom and written into the shared pinnedRailPlace. A
 * width set by the caller goes into the stored sizes, from which the next fit is computed.
 */
import { computed, type ComputedRef, type CSSProperties, type Ref, watch, watchEffect } from 'vue'
import { useObservedSize } from '@/components/Common/useObservedSize.ts'
import { useRailWidth } from '@/components/Rail/useRailWidth.ts'
import { LEAST_EXPLORER_PX } from '@/model/explorer/explorer-pane.ts'
import { fitPinnedRail } from '@/model/explorer/pinned-rail-fit.ts'
import { isPinnableRailView } from '@/model/explorer/pinned-rail.ts'
import { resolvePinnedRailSide } from '@/settings/setting-options.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { pinnedRailPlace } from '@/store/explorer/pinned-rail-place.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const px = (value: number) => `${value}px`

export interface ShellGeometry {
  style: ComputedRef<CSSProperties>
  shelf: ComputedRef<{ isShown: boolean; side: 'left' | 'right'; widthPx: number; maxPx: number }>
  setShelfWidth: (widthPx: number) => void
  /** Width of which the explorer's size is a share. It is the same with and without the shelf, and 0 until measured. */
  explorerReferenceWidthPx: ComputedRef<number>
}

export function useShellGeometry(shell: Readonly<Ref<HTMLElement | null>>): ShellGeometry {
  const { state, pinnedRailShown, setShelfRoom } = useVelmora()
  const { explorerCollapsed, railInFloatingExplorer, splitSidebarSize } = useExplorerPaneLayout()
  const { width: shellPx } = useObservedSize(shell, { width: window.innerWidth, height: window.innerHeight })
  const railWidth = useRailWidth()
  // Inside the floating explorer the rail takes no room from the shell, so it counts as 0 here.
  // The style still gives its real width in --project-space-rail-width.
  const railPx = computed(() => (railInFloatingExplorer.value ? 0 : railWidth.value))
  const besideRailPx = computed(() => Math.max(0, shellPx.value - railPx.value))
  const explorerShare = computed(() => {
    // Infinity stands in for a width of 0, so the least share becomes 0. A plain division would
    // give Infinity, and the explorer would get the full share of 1.
    const least = explorerCollapsed.value ? 0 : LEAST_EXPLORER_PX / (besideRailPx.value || Infinity)
    return Math.min(1, Math.max(least, splitSidebarSize.value / 100))
  })

  // Null when the active view cannot be pinned. A width that is set then is dropped, as there is
  // no view to keep it for.
  const activeView = () => {
    const { pinnedRailActive: view } = state.explorer
    return isPinnableRailView(view) ? view : null
  }
  const fit = computed(() =>
    fitPinnedRail({
      shellPx: shellPx.value,
      railPx: railPx.value,
      explorerShare: explorerShare.value,
      storedPx: state.explorer.pinnedRailSizes[activeView() ?? ''],
      narrowBehavior: state.settings.pinnedRailNarrowBehavior === 'squeeze' ? 'squeeze' : 'autoHide',
    }),
  )
  const shelf = computed(() => {
    const isShown = pinnedRailShown.value !== null
    const { pinnedRailSide, explorerSide } = state.settings
    return {
      isShown,
      side: resolvePinnedRailSide(pinnedRailSide, explorerSide === 'right' ? 'right' : 'left'),
      widthPx: isShown ? fit.value.widthPx : 0,
      maxPx: fit.value.maxPx,
    }
  })
  // Only a change of the yes or no is passed on, not each new width, and the first answer is given
  // at once.
  watch(() => fit.value.fits, setShelfRoom, { immediate: true })
  watchEffect(() => {
    pinnedRailPlace.side = shelf.value.side
    pinnedRailPlace.widthPx = shelf.value.widthPx
  })

  const style = computed((): CSSProperties => {
    const railSide = state.settings.projectRailSide === 'right' ? 'right' : 'left'
    const { side, widthPx } = shelf.value
    // Gives the value to one side and 0 to the other: a 48 px rail on the right yields '0px' for
    // left and '48px' for right.
    const on = (at: 'left' | 'right', where: 'left' | 'right', value: number) => px(at === where ? value : 0)
    return {
      // The phone layout has other values for top and bottom.
      '--app-shell-top': '0px',
      '--app-shell-bottom': '0px',
      '--project-space-rail-width': px(railWidth.value),
      '--project-space-rail-left': on('left', railSide, railPx.value),
      '--project-space-rail-right': on('right', railSide, railPx.value),
      '--pinned-rail-left': on('left', side, widthPx),
      '--pinned-rail-right': on('right', side, widthPx),
    }
  })
  return {
    style,
    shelf,
    explorerReferenceWidthPx: besideRailPx,
    setShelfWidth(widthPx) {
      const view = activeView()
      // Each view keeps its own width, in whole pixels: 312.6 is stored as 313, while 0 or less
      // changes nothing.
      if (view && widthPx > 0) state.explorer.pinnedRailSizes[view] = Math.round(widthPx)
    },
  }
}
