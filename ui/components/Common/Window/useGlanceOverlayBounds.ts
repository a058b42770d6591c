import { useElementBounding } from '@vueuse/core'
import { computed, type ComputedRef, type CSSProperties, nextTick, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'
import { workspaceArea } from './workspace-area.ts'

/** Position of an overlay above the workspace, or above the whole window if a pane is fullscreen. Measured only while open. */
export function useGlanceOverlayBounds(isOpen: () => boolean): ComputedRef<CSSProperties> {
  const { state } = useVelmora()
  const target = computed(() => (isOpen() && !state.fullscreenPane ? workspaceArea.value : null))
  const { top, left, width, height, update } = useElementBounding(target, { windowScroll: false })
  // Moving a side bar to the other side moves the workspace without resizing it.
  watch(
    () => [state.settings.projectRailSide, state.settings.explorerSide],
    () => void nextTick(update),
  )
  return computed(() =>
    target.value && width.value && height.value
      ? {
          top: `${top.value}px`,
          left: `${left.value}px`,
          width: `${width.value}px`,
          height: `${height.value}px`,
        }
      : { inset: '0' },
  )
}
