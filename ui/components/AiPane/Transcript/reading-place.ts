import type { HeldPlace } from '@/components/Common/useScrollPinning.ts'
import { countTurnsBefore } from './turn-positions.ts'

/**
 * The children that have a size and a position. Elements with `display: contents` have none, so their children take their place.
 */
const partsOf = (parent: Element): Element[] =>
  [...parent.children].flatMap(part => (part.getClientRects().length ? [part] : partsOf(part)))
/** Finds the topmost element that is fully visible, or the innermost one that crosses the upper edge. */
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
      // Only restore the place if the person hasn't scrolled since it was noted.
      if (place?.element.isConnected && place.scrollTop === scroller.scrollTop) {
        const moved = place.element.getBoundingClientRect().top - place.top
        if (Math.abs(moved) >= 1) scroller.scrollTop += moved
      }
      note(scroller)
    },
  }
}
