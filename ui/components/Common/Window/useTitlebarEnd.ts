import { computed, type ComputedRef } from 'vue'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { pinnedRailPlace } from '@/store/explorer/pinned-rail-place.ts'
import { state } from '@/store/app/state.ts'

/** Whether the workspace is in the window's upper left and right corners, not the explorer or the rail. */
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
/** Classes that keep a header clear of the window buttons, where the workspace reaches a corner with buttons. */
export function useTitlebarEnd(): ComputedRef<string> {
  const corners = useOpenCorners()
  return computed(() => {
    const start = corners.value.left ? 'app-titlebar-start' : ''
    return corners.value.right ? `${start} app-titlebar-end` : start
  })
}
