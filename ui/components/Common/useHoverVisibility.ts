/*
 * Combines pointer, focus and named retained sources into one visible flag, with at most one timer
 * pending. Pointer events set the flag at once and drop that timer. Focus and source changes go
 * through `evaluate`, which asks for the state that fits all three inputs and applies it after the
 * delay for that direction.
 */
import { onScopeDispose, readonly, type Ref, ref } from 'vue'

export interface HoverVisibility {
  visible: Readonly<Ref<boolean>>
  handlePointerEnter: () => void
  handlePointerLeave: () => void
  handleFocusIn: () => void
  handleFocusOut: (event: FocusEvent) => void
  /** Something that keeps it visible by itself, such as an open menu. */
  setRetainedSourceActive: (source: string, active: boolean) => void
}

/** Whether the controls of an element show: under the pointer, with the keyboard, or while something holds them. */
export function useHoverVisibility(
  options: { initialVisible?: boolean; showDelayMs?: number; hideDelayMs?: number } = {},
): HoverVisibility {
  const { hideDelayMs = 180, initialVisible = false, showDelayMs = 0 } = options
  const visible = ref(initialVisible)
  const retained = new Set<string>()
  let [isOver, hasFocus] = [false, false]
  let pending: 'show' | 'hide' | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  const isHeld = () => hasFocus || retained.size > 0
  const isActive = () => isOver || isHeld()
  function cancel(): void {
    clearTimeout(timer)
    pending = null
  }
  function request(next: 'show' | 'hide'): void {
    // A repeated request doesn't restart the delay: a hide asked for at 0 ms and again at 100 ms
    // still comes at 180 ms.
    if (pending === next) return
    cancel()
    // Dropping the opposite timer was enough: a menu that opens during the hide delay finds the
    // controls still visible.
    if (visible.value === (next === 'show')) return
    const apply = () => {
      pending = null
      if (isActive() === (next === 'show')) visible.value = next === 'show'
    }
    const delay = next === 'show' ? showDelayMs : hideDelayMs
    if (delay <= 0) return apply()
    pending = next
    timer = setTimeout(apply, delay)
  }
  const evaluate = () => request(isActive() ? 'show' : 'hide')

  onScopeDispose(cancel)
  return {
    visible: readonly(visible),
    handlePointerEnter() {
      isOver = true
      cancel()
      visible.value = true
    },
    handlePointerLeave() {
      isOver = false
      cancel()
      if (!isHeld()) visible.value = false
    },
    handleFocusIn() {
      hasFocus = true
      evaluate()
    },
    handleFocusOut({ currentTarget, relatedTarget }) {
      // Focus that only moves between descendants isn't a loss. With no `relatedTarget`,
      // `contains(null)` is false, so it counts as one.
      if ((currentTarget as Element | null)?.contains(relatedTarget as Node | null)) return
      hasFocus = false
      evaluate()
    },
    setRetainedSourceActive(source, active) {
      if (active) retained.add(source)
      else retained.delete(source)
      evaluate()
    },
  }
}
