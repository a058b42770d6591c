/*
 * Decides whether hover controls are visible, from the pointer, the focus and a set of retained
 * sources. Pointer events act at once, while the other two go through `evaluate`, which can delay
 * the change. At most one timer is pending, and it is cancelled with the scope.
 */
import { onScopeDispose, readonly, type Ref, ref } from 'vue'

export interface HoverVisibility {
  visible: Readonly<Ref<boolean>>
  handlePointerEnter: () => void
  handlePointerLeave: () => void
  handleFocusIn: () => void
  handleFocusOut: (event: FocusEvent) => void
  /** Keeps the controls visible while something that was opened from them is open, such as a menu. */
  setRetainedSourceActive: (source: unknown, isActive: boolean) => void
}

export function useHoverVisibility({
  initialVisible = false,
  showDelayMs = 0,
  hideDelayMs = 180,
} = {}): HoverVisibility {
  const visible = ref(initialVisible)
  const retained = new Set<unknown>()
  let [isPointerInside, isFocusInside] = [false, false]
  let pending: { shows: boolean; timer: ReturnType<typeof setTimeout> } | null = null

  const isHeld = () => isFocusInside || retained.size > 0
  const isActive = () => isPointerInside || isHeld()
  function cancel(): void {
    clearTimeout(pending?.timer)
    pending = null
  }
  function evaluate(): void {
    const shows = isActive()
    // A change in the same direction is already waiting; restarting it would postpone it with
    // every event.
    if (pending?.shows === shows) return
    cancel()
    if (visible.value === shows) return
    const delay = shows ? showDelayMs : hideDelayMs
    if (delay <= 0) {
      visible.value = shows
      return
    }
    const settle = () => {
      pending = null
      // Checks again, as the timer's decision may be out of date.
      if (isActive() === shows) visible.value = shows
    }
    pending = { shows, timer: setTimeout(settle, delay) }
  }
  onScopeDispose(cancel)

  return {
    visible: readonly(visible),
    handlePointerEnter() {
      isPointerInside = true
      cancel()
      visible.value = true
    },
    handlePointerLeave() {
      isPointerInside = false
      // Without focus or a retained source the controls vanish at once. `hideDelayMs` applies only
      // in `evaluate`, for example 180 ms after the focus has left.
      if (!isHeld()) {
        cancel()
        visible.value = false
      } else if (pending && !pending.shows) cancel()
    },
    handleFocusIn() {
      isFocusInside = true
      evaluate()
    },
    handleFocusOut({ currentTarget, relatedTarget }) {
      // Focus moving between elements inside changes nothing. If `relatedTarget` is null,
      // `contains` returns false and the focus counts as gone.
      if ((currentTarget as Node | null)?.contains(relatedTarget as Node | null)) return
      isFocusInside = false
      evaluate()
    },
    setRetainedSourceActive(source, active) {
      if (active) retained.add(source)
      else retained.delete(source)
      evaluate()
    },
  }
}
