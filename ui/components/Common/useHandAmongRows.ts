import { useEventListener } from '@vueuse/core'
import { type Ref, shallowRef } from 'vue'

/** So long after a key, a press or a move somebody may still go next to a row that they have seen or remember. */
const REST_MS = 10_000
/** What somebody asked for among the rows has happened by then. */
const ACTING_MS = 2000
/** They belong to the place where they were opened. */
const LAYERS = '[role="menu"], [role="dialog"], [role="alertdialog"]'

/** While a hand may be going to the rows, they stay where they are: a click meets the one it is meant for. */
export function useHandAmongRows(restMs = REST_MS): {
  isSteady: Readonly<Ref<boolean>>
  /** Whether a row that goes now was most likely told to from here. */
  isActing: () => boolean
  handlers: Record<'pointerdownCapture' | 'keydownCapture', () => void>
} {
  const isSteady = shallowRef(false)
  let usedAt = -Infinity
  let isHere = false
  let actedAt = -Infinity
  function act(): void {
    isHere = true
    actedAt = performance.now()
  }
  function rest(): void {
    const left = usedAt + restMs - performance.now()
    if (left > 0) setTimeout(rest, left)
    else isSteady.value = false
  }
  function noteHand(event: Event): void {
    usedAt = performance.now()
    if (event.type !== 'pointermove') {
      isHere &&= event.target instanceof Element && event.target.closest(LAYERS) !== null
      if (isHere) act()
    }
    if (isSteady.value) return
    isSteady.value = true
    setTimeout(rest, restMs)
  }
  useEventListener(['keydown', 'pointerdown', 'pointermove'], noteHand, { capture: true, passive: true })
  return {
    isSteady,
    isActing: () => isHere && performance.now() - actedAt < ACTING_MS,
    handlers: { pointerdownCapture: act, keydownCapture: act },
  }
}
