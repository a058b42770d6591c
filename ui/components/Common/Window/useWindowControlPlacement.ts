import { computed, type ComputedRef, type Ref } from 'vue'
import { resolveWindowControlsLayout, type WindowControlsHost } from '@/settings/window-controls.ts'
import { state } from '@/store/app/state.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { pinnedRailPlace } from '@/store/explorer/pinned-rail-place.ts'

type WindowControlPlacement = ReturnType<typeof resolveWindowControlsLayout>

/**
 * Decides whether the window's buttons (close, minimize, maximize) are in the given area. If they are elsewhere, the style is
 * null.
 */
export function useWindowControlPlacement(
  host: WindowControlsHost,
  frame: { isDesktop: Ref<boolean> },
): ComputedRef<WindowControlPlacement> {
  const { explorerCollapsed } = useExplorerPaneLayout()
  return computed(() => {
    const { settings } = state
    const areas = {
      explorerSide: settings.explorerSide,
      // If the explorer is collapsed, it opens over the workspace and below the window's buttons, so it doesn't contain them.
      explorerVisible: host === 'explorer' || !explorerCollapsed.value,
      railSide: settings.projectRailSide,
      pinnedEdge: pinnedRailPlace.widthPx > 0 ? pinnedRailPlace.side : null,
    }
    return resolveWindowControlsLayout(settings, frame.isDesktop.value, areas, host)
  })
}
