import { useEventListener } from '@vueuse/core'
import { type Ref, shallowRef } from 'vue'

/** So long after a key, a press or a move a hand may still be on its way to a row that its eyes have found. */
const REST_MS = 2500
/** The same for a pointer that rests among the rows, unless the hand has gone to the keys since. */
const POINTED_MS = 10_000
/** Between two letters of a word. Whoever is in one goes nowhere yet. */
const TYPING_MS = 250

/**
 * While the pointer is among the rows, or a hand may be going there, they stay where they are: a click meets the one it is
 * meant for. `onTypedOn` hears of each letter within a word.
 */
export function useHandAmongRows(onTypedOn = (): void => {}): {
  isSteady: Readonly<Ref<boolean>>
  handlers: { pointerenter: () => void; pointerleave: () => void }
} {
  const isSteady = shallowRef(false)
  let isPointerThere = false
  let isPointing = false
  let usedAt = -Infinity
  let typedAt = -Infinity
  function rest(): void {
    const left = usedAt + (isPointerThere && isPointing ? POINTED_MS : REST_MS) - performance.now()
    if (left > 0) setTimeout(rest, Math.min(left, REST_MS))
    else isSteady.value = false
  }
  function noteHand(event: Event): void {
    usedAt = performance.now()
    isPointing = event.type !== 'keydown'
    if (event instanceof KeyboardEvent && event.key.length === 1) {
      if (usedAt - typedAt < TYPING_MS) onTypedOn()
      typedAt = usedAt
    }
    if (isSteady.value) return
    isSteady.value = true
    setTimeout(rest, REST_MS)
  }
  useEventListener(['keydown', 'pointerdown', 'pointermove'], noteHand, { capture: true, passive: true })
  return {
    isSteady,
    handlers: {
      pointerenter: () => (isPointerThere = true),
      pointerleave: () => (isPointerThere = false),
    },
  }
}
