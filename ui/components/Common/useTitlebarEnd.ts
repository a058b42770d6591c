import { computed, type ComputedRef } from 'vue'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { pinnedRailPlace } from '@/store/explorer/pinned-rail-place.ts'
import { state } from '@/store/app/state.ts'

/** Keeps a header clear of the window's own buttons, unless those stand over the explorer or the shelf. */
export function useTitlebarEnd(): ComputedRef<string> {
  const { explorerCollapsed } = useExplorerPaneLayout()
  return computed(() => {
    const hasExplorer = state.settings.explorerSide === 'right' && !explorerCollapsed.value
    const hasShelf = pinnedRailPlace.side === 'right' && pinnedRailPlace.widthPx > 0
    return hasExplorer || hasShelf ? '' : 'app-titlebar-end'
  })
}
