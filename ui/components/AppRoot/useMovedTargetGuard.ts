import { useEventListener } from '@vueuse/core'
import { CONTROLS, nameOf } from './useDoubleClickGuard.ts'

/** So long a hand still goes for what its eyes saw before. */
const UNSEEN_MS = 400
const LOOK_EVERY_MS = 80
/** Nobody knows when something moved that was seen longer ago. */
const KEPT_MS = 700
/** What somebody's own press or turn of the wheel moves is no surprise. */
const OWN_MS = { pointerdown: 120, wheel: 500 }
/** Who presses near the edge of what moved a little may have meant it. */
const NEAR_PX = 8

/** What somebody saw there, and what it said. */
interface Place {
  rect: DOMRect
  name: string | null
}
const isOutside = ({ bottom, left, right, top }: DOMRect, x: number, y: number, by = 0) =>
  Math.max(left - x, x - right, top - y, y - bottom) > by
/** Also out of the sight of a list that has got lower. */
function isGoneFrom(control: Element, x: number, y: number): boolean {
  if (!control.isConnected || isOutside(control.getBoundingClientRect(), x, y)) return true
  const rect = control.parentElement?.closest('.overflow-y-auto')?.getBoundingClientRect()
  return rect !== undefined && isOutside(rect, x, y)
}

/**
 * A tab gets a longer name, a row comes above the others, “Stop” becomes “Send”: who is on the way to one of them then presses
 * what has come in its place. That press is left out; where the right one is by now, the person sees before the next.
 */
export function useMovedTargetGuard(): void {
  /** Where everything was that can be pressed, as the pointer moved. */
  let looks: { at: number; isBeforeKey: boolean; places: Map<Element, Place> }[] = []
  let isLooking = false
  let ownUntil = -Infinity
  let isLeftOut = false
  let wasLeftOut = false

  function look(isBeforeKey = false): void {
    isLooking = false
    const at = performance.now()
    if (at < ownUntil) return
    const places = new Map<Element, Place>()
    for (const control of document.querySelectorAll(CONTROLS))
      places.set(control, { rect: control.getBoundingClientRect(), name: nameOf(control) })
    looks = [...looks.filter(before => at - before.at < KEPT_MS), { at, isBeforeKey, places }]
  }
  function hasComeThere(control: Element, x: number, y: number): boolean {
    const now = performance.now()
    const says = nameOf(control)
    /** Another button was there; what a menu or a list only covers still is. */
    const hasReplaced = ([other, { name, rect }]: [Element, Place]): boolean =>
      name !== null && name !== says && !isOutside(rect, x, y) && isGoneFrom(other, x, y)
    return looks.some(({ at, isBeforeKey, places }, index) => {
      const seenAt = looks[index + 1]?.at ?? now
      if (now - at > KEPT_MS || now - seenAt > UNSEEN_MS) return false
      const place = places.get(control)
      if (place?.rect.width) return isOutside(place.rect, x, y, NEAR_PX)
      // “Stop” takes the place of “Send” as somebody sends by key, who may want just that.
      return !isBeforeKey && says !== null && [...places].some(hasReplaced)
    })
  }

  useEventListener(
    window,
    'pointermove',
    ({ buttons }) => {
      const since = performance.now() - (looks.at(-1)?.at ?? -Infinity)
      if (isLooking || buttons || since < LOOK_EVERY_MS) return
      // By the next picture what the hand has set out for may be something else.
      if (since > KEPT_MS) return look()
      isLooking = true
      // Right after a picture nothing has to be laid out for it.
      requestAnimationFrame(() => setTimeout(() => look()))
    },
    { capture: true, passive: true },
  )
  // Who has sent something reaches for the next.
  useEventListener(window, 'keydown', ({ key }) => key === 'Enter' && look(true), {
    capture: true,
    passive: true,
  })
  function noteOwn({ type }: Event): void {
    looks = []
    ownUntil = performance.now() + OWN_MS[type as keyof typeof OWN_MS]
  }
  useEventListener(window, 'wheel', noteOwn, { capture: true, passive: true })
  useEventListener(
    window,
    ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click'],
    event => {
      if (event.type === 'pointerdown') {
        // The words beside a box have a place of their own.
        const control = event.target instanceof Element ? event.target.closest(CONTROLS) : null
        wasLeftOut = isLeftOut
        isLeftOut = control !== null && hasComeThere(control, event.clientX, event.clientY)
        noteOwn(event)
      }
      // Nor does the second half of a double click.
      else isLeftOut ||= wasLeftOut && event.detail === 2
      // Keys press by a click alone.
      if (!isLeftOut || (event.type === 'click' && event.detail === 0)) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
}
