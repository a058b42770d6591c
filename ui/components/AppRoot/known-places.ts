import { askedAt } from '@/platform/hand.ts'

const CONTROLS = 'a, button, input, label, textarea, [contenteditable="true"], [role="option"], [tabindex]'
const LOOK_EVERY_MS = 200
/** So much of the time may go into it at most. */
const SHARE = 0.04
/** What slides has arrived by then. */
const SETTLE_MS = 600
/** Nobody is on the way to anything who hasn't moved the pointer for so long. */
const HAND_MS = 5000
const LISTS = '.overflow-y-auto'

interface Look {
  at: number
  /** Until when it told how things stood. */
  staleAt: number
  places: Map<Element, DOMRect>
}
const isOutside = ({ bottom, left, right, top }: DOMRect, x: number, y: number, by = 0) =>
  Math.max(left - x, x - right, top - y, y - bottom) > by
/** Also out of the sight of a list that has got lower. */
export function isGoneFrom(control: Element, { x, y }: { x: number; y: number }): boolean {
  if (!control.isConnected || isOutside(control.getBoundingClientRect(), x, y)) return true
  const list = control.parentElement?.closest(LISTS)?.getBoundingClientRect()
  return !!list && isOutside(list, x, y)
}

/**
 * Where everything stood of late that can be pressed. It is looked at a few times a second at most, right after a picture, when
 * nothing has to be laid out for it, and only while something changes and somebody may be about to press.
 */
export function createKnownPlaces(): {
  noteChange: () => void
  noteHand: () => void
  /** What has moved until then did so by somebody's own hand. */
  startAgain: (at: number) => void
  /** Whether a control stood elsewhere until shortly before. */
  hasMoved: (control: Element, at: { x: number; y: number }, sinceMs: number, nearPx: number) => boolean
  /** What stood there until shortly before. */
  stoodAt: (at: { x: number; y: number }, sinceMs: number) => Element[]
  end: () => void
} {
  let looks: Look[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  let [changedAt, movedAt, nextAt, ownUntil] = [-Infinity, -Infinity, 0, -Infinity]
  /** A finger tells nothing of its way: there it may be on it at any moment. */
  const isTouchscreen = matchMedia('(pointer: coarse)').matches

  function look(): void {
    const at = performance.now()
    timer = undefined
    const places = new Map<Element, DOMRect>()
    for (const control of document.querySelectorAll(CONTROLS))
      places.set(control, control.getBoundingClientRect())
    noteStale(at)
    looks = [...looks.slice(-4), { at, staleAt: Infinity, places }]
    nextAt = at + Math.max(LOOK_EVERY_MS, (performance.now() - at) / SHARE)
    if (at - changedAt < SETTLE_MS || at < ownUntil) lookSoon()
  }
  /** What has changed while nobody looked, as a hand lay still, was seen by the person all the same. */
  function noteStale(at: number): void {
    const look = looks.at(-1)
    if (look) look.staleAt = Math.min(look.staleAt, at)
  }
  function lookSoon(): void {
    const now = performance.now()
    if (timer !== undefined || (now - movedAt > HAND_MS && !isTouchscreen)) return
    const start = Math.max(nextAt, ownUntil) - now
    timer = setTimeout(() => requestAnimationFrame(() => setTimeout(look)), start)
  }
  const looksSince = (ms: number): Look[] =>
    looks.filter(({ at, staleAt }) => at >= ownUntil && staleAt < Infinity && askedAt() - staleAt < ms)
  return {
    noteChange() {
      changedAt = performance.now()
      noteStale(Math.max(changedAt, nextAt) + LOOK_EVERY_MS)
      lookSoon()
    },
    noteHand() {
      const isBack = performance.now() - movedAt > HAND_MS
      movedAt = performance.now()
      if (isBack) lookSoon()
    },
    startAgain(at) {
      ownUntil = Math.max(ownUntil, at)
      lookSoon()
    },
    hasMoved: (control, { x, y }, ms, nearPx) =>
      looksSince(ms).some(({ places }) => {
        const place = places.get(control)
        return !!place?.width && isOutside(place, x, y, nearPx)
      }),
    stoodAt: ({ x, y }, ms) =>
      looksSince(ms).flatMap(({ places }) =>
        [...places].flatMap(([control, place]) => (isOutside(place, x, y) ? [] : control)),
      ),
    end: () => clearTimeout(timer),
  }
}
