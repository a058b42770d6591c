import { useEventListener } from '@vueuse/core'
import { createWheelSteps, isOverWorkspace } from '@/commands/shortcuts/navigation-input.ts'
import { openMap, overviewMap } from '@/store/workspace/tabs/overview-map.ts'

/** Zooming out of the workspace opens the map of all tabs, zooming into a tile leads there. */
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
