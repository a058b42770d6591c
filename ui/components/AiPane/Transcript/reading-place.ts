import type { HeldPlace } from '@/components/Common/useScrollPinning.ts'
import { countTurnsBefore } from './turn-positions.ts'

/** Children with a box. Elements without one (`display: contents`) are replaced by their children. */
const partsOf = (parent: Element): Element[] =>
  [...parent.children].flatMap(part => (part.getClientRects().length ? [part] : partsOf(part)))
/** The topmost element that is fully visible, or the innermost one that crosses the upper edge. */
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

/** Keeps the visible lines in place while elements above them are rendered or change their height. */
export function createReadingPlace(): HeldPlace {
  let place: { element: Element; top: number; scrollTop: number } | null = null
  function note(scroller: HTMLElement): void {
    const element = findFirstSeen(scroller)
    place = element && { element, top: element.getBoundingClientRect().top, scrollTop: scroller.scrollTop }
  }
  return {
    note,
    keep(scroller) {
      // If the person has scrolled since, the noted place is outdated.
      if (place?.element.isConnected && place.scrollTop === scroller.scrollTop) {
        const moved = place.element.getBoundingClientRect().top - place.top
        if (Math.abs(moved) >= 1) scroller.scrollTop += moved
      }
      note(scroller)
    },
  }
}
