import { useEventListener } from '@vueuse/core'
import { createWheelSteps, isOverWorkspace } from '@/commands/shortcuts/navigation-input.ts'
import { openMap, overviewMap } from '@/store/workspace/tabs/overview-map.ts'

/** Zooming out with Ctrl+wheel opens the overview map of all tabs; zooming in on a tile opens its tab. */
export function useOverviewMapWheelGesture(): void {
  const step = createWheelSteps(
    ({ altKey, ctrlKey, metaKey, shiftKey, target }) =>
      (ctrlKey || metaKey) && !altKey && !shiftKey && (overviewMap.open || isOverWorkspace(target)),
    (direction, { target }) => {
      if (direction > 0 && !overviewMap.open) {
        openMap()
        return true
      }
      if (direction > 0 || !overviewMap.open) return false
      return overviewMap.camera?.enterTileAt(target instanceof Element ? target : null) ?? false
    },
  )
  useEventListener(window, 'wheel', step, { capture: true, passive: false })
}
