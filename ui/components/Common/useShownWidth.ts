import { type MaybeComputedElementRef, useElementSize } from '@vueuse/core'
import { computed, type ComputedRef } from 'vue'

/** Width of an element, or its last width while it is hidden. Thus a tab that is shown again looks the same at once. */
export function useShownWidth(element: MaybeComputedElementRef): ComputedRef<number> {
  const { width } = useElementSize(element)
  return computed(before => width.value || before || 0)
}
