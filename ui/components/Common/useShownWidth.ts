import { type MaybeComputedElementRef, useElementSize } from '@vueuse/core'
import { computed, type ComputedRef } from 'vue'

/** Width of an element, or its last width while it is hidden. So a tab looks the same when it is shown again. */
export function useShownWidth(element: MaybeComputedElementRef): ComputedRef<number> {
  const { width } = useElementSize(element)
  return computed(before => width.value || before || 0)
}
