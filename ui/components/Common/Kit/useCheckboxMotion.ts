import { useTimeoutFn } from '@vueuse/core'
import { computed, type ComputedRef, ref, watch } from 'vue'

const CHECKBOX_MOTION_MS = 600
/** When the person last toggled any checkbox. */
let lastToggle = -Infinity

/**
 * Animates a checkbox when the person toggles it, or another one that changes it, such as "select all". Changes by new data
 * aren't animated.
 */
export function useCheckboxMotion(value: () => unknown): {
  onToggle: () => void
  motion: ComputedRef<Record<string, string>>
} {
  const moves = ref(false)
  const { start } = useTimeoutFn(() => (moves.value = false), CHECKBOX_MOTION_MS, { immediate: false })
  function move(): void {
    moves.value = true
    start()
  }
  watch(value, () => {
    if (performance.now() - lastToggle < CHECKBOX_MOTION_MS) move()
  })
  return {
    onToggle() {
      lastToggle = performance.now()
      move()
    },
    motion: computed((): Record<string, string> => (moves.value ? { 'data-checkbox-motion': '' } : {})),
  }
}
