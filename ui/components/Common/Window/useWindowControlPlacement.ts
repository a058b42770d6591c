import { computed, type ComputedRef, type Ref } from 'vue'
import { resolveWindowControlsLayout, type WindowControlsHost } from '@/settings/window-controls.ts'
import { state } from '@/store/app/state.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { pinnedRailPlace } from '@/store/explorer/pinned-rail-place.ts'

type WindowControlPlacement = ReturnType<typeof resolveWindowControlsLayout>

/** The window buttons in one area of the window. The style is null if they are in another area. */
export function useWindowControlPlacement(
  host: WindowControlsHost,
  frame: { isDesktop: Ref<boolean> },
): ComputedRef<WindowControlPlacement> {
  const { explorerCollapsed } = useExplorerPaneLayout()
  return computed(() => {
    const { settings } = state
    const areas = {
      explorerSide: settings.explorerSide,
      // A collapsed explorer opens above the workspace, and thus below the window buttons.
      explorerVisible: host === 'explorer' || !explorerCollapsed.value,
      railSide: settings.projectRailSide,
      pinnedEdge: pinnedRailPlace.widthPx > 0 ? pinnedRailPlace.side : null,
    }
    return resolveWindowControlsLayout(settings, frame.isDesktop.value, areas, host)
  })
}
