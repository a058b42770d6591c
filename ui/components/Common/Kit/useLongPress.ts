import { onScopeDispose } from 'vue'

const HOLD_MS = 500
const TOLERANCE_PX = 8

/** Listeners for an element that answers to a finger held on it, or to a right click. */
export function useLongPress(onPress: (event: Event) => void): Record<string, (event: never) => void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  let [x, y, lastPress] = [0, 0, -Infinity]
  let swallowsClick = false

  const cancel = (): void => clearTimeout(timer)
  function press(event: Event): void {
    lastPress = performance.now()
    onPress(event)
  }
  onScopeDispose(cancel)
  return {
    pointerdown(event: PointerEvent) {
      swallowsClick = false
      if (event.button !== 0 || !event.isPrimary) return
      cancel()
      ;[x, y] = [event.clientX, event.clientY]
      timer = setTimeout(() => {
        swallowsClick = true
        navigator.vibrate?.(10)
        // As a right click would: what lies there says by that event what it offers. It comes back to us below.
        event.target?.dispatchEvent(
          new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: x, clientY: y }),
        )
      }, HOLD_MS)
    },
    pointermove(event: PointerEvent) {
      if (Math.hypot(event.clientX - x, event.clientY - y) > TOLERANCE_PX) cancel()
    },
    pointerup() {
      cancel()
      // The click that ends the press comes right after this, or not at all.
      if (swallowsClick) setTimeout(() => (swallowsClick = false), 100)
    },
    pointercancel: cancel,
    clickCapture(event: MouseEvent) {
      if (!swallowsClick) return
      swallowsClick = false
      event.preventDefault()
      event.stopPropagation()
    },
    contextmenu(event: MouseEvent) {
      event.preventDefault()
      cancel()
      // Some devices report a long touch both ways.
      if (performance.now() - lastPress > 800) press(event)
    },
  }
}
