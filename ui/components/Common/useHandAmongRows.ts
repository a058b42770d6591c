import { useEventListener } from '@vueuse/core'
import { type Ref, shallowRef } from 'vue'

/** So long after a key, a press or a move somebody may still go next to a row that they have seen or remember. */
const REST_MS = 10_000
/** A hand that slipped out of a list is back by then. */
const LEFT_MS = 1000
/** A hand that comes so soon after a change set out before it, and goes to where its eyes saw a row. */
export const UNSEEN_MS = 500
/** What somebody asked for among the rows has happened by then. */
const ACTING_MS = 2000
/** They belong to the place where they were opened. */
const LAYERS = '[role="menu"], [role="dialog"], [role="alertdialog"]'

type IsSteady = Readonly<Ref<boolean>>
function useSteadiness(restMs: number): {
  isSteady: IsSteady
  hold: (ms?: number) => void
  leave: () => unknown
} {
  const isSteady = shallowRef(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  function restIn(ms: number): void {
    clearTimeout(timer)
    timer = setTimeout(() => (isSteady.value = false), ms)
  }
  return {
    isSteady,
    hold(ms = restMs) {
      restIn(ms)
      isSteady.value = true
    },
    leave: () => isSteady.value && restIn(LEFT_MS),
  }
}

/** While anything is done in the window, its rows and tabs stay where they are. */
export function useHandInWindow(restMs = REST_MS): IsSteady {
  const { hold, isSteady } = useSteadiness(restMs)
  useEventListener(['keydown', 'pointerdown', 'pointermove'], () => hold(), { capture: true, passive: true })
  return isSteady
}

/** While a hand is among the rows of a list, they stay where they are: a click meets the one it is meant for. */
export function useHandAmongRows(): {
  isSteady: IsSteady
  /** Whether a row that comes or goes now was most likely told to from here. */
  isActing: () => boolean
  /** For so long one may be on its way. */
  expectHand: (ms: number) => void
  handlers: Record<
    | 'pointerdownCapture'
    | 'keydownCapture'
    | 'pointerenter'
    | 'pointermoveCapture'
    | 'dragoverCapture'
    | 'pointerleave',
    () => unknown
  >
} {
  const { hold, isSteady, leave } = useSteadiness(REST_MS)
  let isHere = false
  let actedAt = -Infinity
  function act(): void {
    isHere = true
    actedAt = performance.now()
    hold()
  }
  function follow({ target }: Event): void {
    isHere &&= target instanceof Element && target.closest(LAYERS) !== null
    if (isHere) actedAt = performance.now()
  }
  useEventListener(['keydown', 'pointerdown'], follow, { capture: true, passive: true })
  return {
    isSteady,
    expectHand: hold,
    isActing: () => isHere && performance.now() - actedAt < ACTING_MS,
    handlers: {
      pointerdownCapture: act,
      keydownCapture: act,
      // A menu that closes leaves the pointer on a row without moving it.
      pointerenter: () => hold(),
      pointermoveCapture: () => hold(),
      dragoverCapture: () => hold(),
      pointerleave: leave,
    },
  }
}
