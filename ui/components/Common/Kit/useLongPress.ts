import { onScopeDispose } from 'vue'

const HOLD_MS = 500
const TOLERANCE_PX = 8

/** Prevents the click that follows a long press. It would hit the menu that has just opened under the finger. */
function swallowClick(): void {
  const after = new AbortController()
  const once = { capture: true, once: true, signal: after.signal }
  const stop = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('click', stop, once)
  const end = () => void setTimeout(() => after.abort(), 100)
  for (const name of ['pointerup', 'pointercancel']) addEventListener(name, end, once)
}

export function useLongPress(onPress: (event: Event) => void): Record<string, (event: never) => void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  let [x, y, lastPress] = [0, 0, -Infinity]

  const cancel = (): void => clearTimeout(timer)
  function press(event: Event): void {
    lastPress = performance.now()
    onPress(event)
  }
  onScopeDispose(cancel)
  return {
    pointerdown(event: PointerEvent) {
      if (event.button !== 0 || !event.isPrimary) return
      cancel()
      ;[x, y] = [event.clientX, event.clientY]
      timer = setTimeout(() => {
        swallowClick()
        navigator.vibrate?.(10)
        // Send the event of a right click, so that the row under the finger sets the entries of its menu. The listener below then
        // opens the menu.
        event.target?.dispatchEvent(
          new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: x, clientY: y }),
        )
      }, HOLD_MS)
    },
    pointermove(event: PointerEvent) {
      if (Math.hypot(event.clientX - x, event.clientY - y) > TOLERANCE_PX) cancel()
    },
    pointerup: cancel,
    pointercancel: cancel,
    contextmenu(event: MouseEvent) {
      event.preventDefault()
      cancel()
      // Some devices send their own `contextmenu` event for a long press.
      if (performance.now() - lastPress > 800) press(event)
    },
  }
}
