import { useTimeoutFn } from '@vueuse/core'
import { computed, type ComputedRef, ref, watch } from 'vue'

const CHECKBOX_MOTION_MS = 600
/** Time of the last toggle of any checkbox by the person. */
let lastToggle = -Infinity

/** Animates a checkbox if the person has just toggled it or another one (such as "select all"), not when data arrives. */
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
