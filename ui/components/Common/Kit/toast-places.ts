import { tryOnMounted, useResizeObserver } from '@vueuse/core'
import { computed, type ComputedRef, onScopeDispose, reactive, shallowReactive, shallowRef } from 'vue'

const GAP = 16
/** Height of a toast with one line. */
const USUAL_HEIGHT = 46
/** Part of the window's height that toasts may fill. When it is full, further toasts go into the gaps between others. */
const REACH = 0.6
/** Gaps are closed when the pointer hasn't moved for this long. */
const REST_MS = 1000

/** The space of a toast. `start` is its distance from the window's edge. */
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
/** Closes the gaps of removed toasts, unless the pointer or focus is on one. */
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
 * Keeps a toast in its place while others come and go, as the person may be about to press its button. Gaps are closed when the
 * pointer rests. Returns the toast's distance from the window's edge.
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
