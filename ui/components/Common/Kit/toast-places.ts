import { tryOnMounted, useResizeObserver } from '@vueuse/core'
import { computed, type ComputedRef, onScopeDispose, reactive, shallowReactive, shallowRef } from 'vue'

const GAP = 16
/** Of most messages, which have one line. */
const USUAL_HEIGHT = 46
/** So much of the window they may fill before the next one comes into a gap. */
const REACH = 0.6
/** A hand that rests so long isn't on its way to one of them. */
const REST_MS = 1000

/** From the edge of the window at which the messages begin. */
interface Place {
  start: number
  height: number
}
const places = shallowReactive(new Set<Place>())
const endOf = ({ height, start }: Place) => start + height + GAP

function findStart(): number {
  const ends = [...places].map(endOf)
  const last = Math.max(0, ...ends)
  const isFree = (start: number) =>
    [...places].every(place => endOf(place) <= start || place.start >= start + USUAL_HEIGHT + GAP)
  if (last < innerHeight * REACH) return last
  return [0, ...ends].toSorted((one, other) => one - other).find(isFree) ?? last
}
function arrange(closesGaps = false): void {
  let end = 0
  for (const place of [...places].toSorted((one, other) => one.start - other.start)) {
    place.start = closesGaps ? end : Math.max(place.start, end)
    end = endOf(place)
  }
}
let settling: ReturnType<typeof setTimeout> | undefined
/** Closes the gaps that others left, once nobody can be on the way to what stands behind these. */
function settle(): void {
  if (document.querySelector('[data-message]:is(:hover, :focus-within)')) return settleLater()
  window.removeEventListener('pointermove', settleLater)
  arrange(true)
}
function settleLater(): void {
  clearTimeout(settling)
  settling = setTimeout(settle, REST_MS)
}
function leave(place: Place): void {
  places.delete(place)
  window.removeEventListener('pointermove', settleLater)
  clearTimeout(settling)
  if (!places.size) return
  window.addEventListener('pointermove', settleLater, { passive: true })
  settleLater()
}

/**
 * Somebody may be on the way to what a message offers: it stays where it is while others come behind it or go before it, until
 * the hand rests. Gives how far it stands from where they begin.
 */
export function useToastPlace(find: () => HTMLElement | null): ComputedRef<number> {
  const place = reactive({ start: findStart(), height: USUAL_HEIGHT })
  places.add(place)
  onScopeDispose(() => leave(place))
  const element = shallowRef<HTMLElement | null>(null)
  tryOnMounted(() => (element.value = find()))
  useResizeObserver(element, () => {
    const height = element.value?.offsetHeight
    if (!height) return
    place.height = height
    arrange()
  })
  return computed(() => place.start)
}
