import { useTimeoutFn } from '@vueuse/core'
import { computed, type ComputedRef, ref, watch } from 'vue'

const CHECKBOX_MOTION_MS = 600
/** When the person last toggled a checkbox, anywhere on the page. */
let lastToggle = -Infinity

/**
 * A checkbox moves when a person changes it, or others through it, such as by "select all"; not when the page loads or
 * the backend reports something.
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
