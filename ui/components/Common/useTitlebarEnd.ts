import { computed, type ComputedRef } from 'vue'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { pinnedRailPlace } from '@/store/explorer/pinned-rail-place.ts'
import { state } from '@/store/app/state.ts'

/** Keeps a header clear of the window's buttons, unless those stand over the explorer or the shelf. */
export function useTitlebarEnd(): ComputedRef<string> {
  const { explorerCollapsed } = useExplorerPaneLayout()
  return computed(() => {
    const { explorerSide } = state.settings
    const covered = [
      !explorerCollapsed.value && (explorerSide === 'right' ? 'right' : 'left'),
      pinnedRailPlace.widthPx > 0 && pinnedRailPlace.side,
    ]
    const start = covered.includes('left') ? '' : 'app-titlebar-start'
    return covered.includes('right') ? start : `${start} app-titlebar-end`
  })
}
