import type { HeldPlace } from '@/components/Common/useScrollPinning.ts'
import { countTurnsBefore } from './turn-positions.ts'

/** Some elements have no box themselves. */
const partsOf = (parent: Element): Element[] =>
  [...parent.children].flatMap(part => (part.getClientRects().length ? [part] : partsOf(part)))
/** The first that is whole in sight, or the innermost of those that reach up out of it. */
function findFirstSeen(scroller: HTMLElement): Element | null {
  const edge = scroller.getBoundingClientRect().top
  let found: Element | null = null
  for (let parent: Element = scroller; ; parent = found) {
    const parts = partsOf(parent)
    const next = parts[countTurnsBefore(parts, ({ bottom }) => bottom <= edge)]
    if (!next) return found
    found = next
    if (next.getBoundingClientRect().top >= edge) return found
  }
}

/** Lines stay where they are read, while what lies above them is drawn, or only then gets its size. */
export function createReadingPlace(): HeldPlace {
  let place: { element: Element; top: number; scrollTop: number } | null = null
  function note(scroller: HTMLElement): void {
    const element = findFirstSeen(scroller)
    place = element && { element, top: element.getBoundingClientRect().top, scrollTop: scroller.scrollTop }
  }
  return {
    note,
    keep(scroller) {
      // Whoever has scrolled since is elsewhere.
      if (place?.element.isConnected && place.scrollTop === scroller.scrollTop) {
        const moved = place.element.getBoundingClientRect().top - place.top
        if (Math.abs(moved) >= 1) scroller.scrollTop += moved
      }
      note(scroller)
    },
  }
}
