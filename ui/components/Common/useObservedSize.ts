import { type MaybeComputedElementRef, useResizeObserver } from '@vueuse/core'
import { ref, type Ref } from 'vue'

/**
 * Size of an element, read after each layout. Measuring it immediately would force a layout while the page is still being built.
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
