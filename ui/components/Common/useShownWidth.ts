import { type MaybeComputedElementRef, useElementSize } from '@vueuse/core'
import { computed, type ComputedRef } from 'vue'

/**
 * How wide an element is when it is shown. In a tab behind the others it has no width, but must look the same when the
 * person comes back.
 */
export function useShownWidth(element: MaybeComputedElementRef): ComputedRef<number> {
  const { width } = useElementSize(element)
  return computed(before => width.value || before || 0)
}
