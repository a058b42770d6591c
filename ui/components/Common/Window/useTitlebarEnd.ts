import { computed, type ComputedRef } from 'vue'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { pinnedRailPlace } from '@/store/explorer/pinned-rail-place.ts'
import { state } from '@/store/app/state.ts'

/** Whether the workspace reaches the window's upper left and right corner. It doesn't where the explorer or the rail is. */
export function useOpenCorners(): ComputedRef<Record<'left' | 'right', boolean>> {
  const { explorerCollapsed } = useExplorerPaneLayout()
  return computed(() => {
    const { explorerSide } = state.settings
    const covered = [
      !explorerCollapsed.value && (explorerSide === 'right' ? 'right' : 'left'),
      pinnedRailPlace.widthPx > 0 && pinnedRailPlace.side,
    ]
    return { left: !covered.includes('left'), right: !covered.includes('right') }
  })
}
/**
 * Classes for a header at the top of the workspace. They leave room for the window's buttons if the header reaches their corner.
 */
export function useTitlebarEnd(): ComputedRef<string> {
  const corners = useOpenCorners()
  return computed(() => {
    const start = corners.value.left ? 'app-titlebar-start' : ''
    return corners.value.right ? `${start} app-titlebar-end` : start
  })
}
