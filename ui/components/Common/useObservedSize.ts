import { type MaybeComputedElementRef, useResizeObserver } from '@vueuse/core'
import { ref, type Ref } from 'vue'

/**
 * The size of an element as the browser tells it after each layout, before anybody sees it. Asked for at once, a page that is
 * still being built would be laid out twice.
 */
export function useObservedSize(
  element: MaybeComputedElementRef,
  first = { width: 0, height: 0 },
): { width: Ref<number>; height: Ref<number> } {
  const width = ref(first.width)
  const height = ref(first.height)
  useResizeObserver(element, ([entry]) => {
    width.value = entry!.contentRect.width
    height.value = entry!.contentRect.height
  })
  return { width, height }
}
