import { useElementBounding } from '@vueuse/core'
import { computed, type ComputedRef, type CSSProperties, nextTick, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'
import { workspaceArea } from './workspace-area.ts'

/** Lays something over the workspace, or over the whole window while a pane fills it. Nothing is measured before it opens. */
export function useGlanceOverlayBounds(isOpen: () => boolean): ComputedRef<CSSProperties> {
  const { state } = useVelmora()
  const target = computed(() => (isOpen() && !state.fullscreenPane ? workspaceArea.value : null))
  const { top, left, width, height, update } = useElementBounding(target, { windowScroll: false })
  // What stands beside it may change sides, which moves it without changing its size.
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
