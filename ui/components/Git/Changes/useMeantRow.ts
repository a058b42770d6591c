import { useEventListener } from '@vueuse/core'
import { type Ref, watch } from 'vue'

/** So long a hand still goes for what its eyes saw before. */
const UNSEEN_MS = 500
/** Who goes down a list at this speed doesn't look again between two presses. */
const RUN_MS = 700
/** After this a hand that still rests there has seen what is under it. */
const SEEN_MS = 2000
/** So far it moves while it presses. */
const TREMBLE_PX = 4

interface PlacedRow<T> {
  item: T
  top: number
}
interface Layout<T> {
  rows: readonly PlacedRow<T>[]
  scrollTop: number
}

/**
 * Each file that is staged moves those below it while the hand is on its way to the next one. Leads that press to the row which
 * stood there as it set out.
 */
export function useMeantRow<T>(options: {
  list: Readonly<Ref<HTMLElement | null>>
  rows: () => readonly PlacedRow<T>[]
  rowHeight: () => number
  /** What moves the rows by itself. */
  changes: () => unknown
  keyOf: (item: T) => string
  /** `command`: of the button that the row has there. */
  lead: (key: string, command: string | undefined) => void
}): void {
  const { keyOf, list } = options
  let shown = options.rows()
  let former: (Layout<T> & { until: number })[] = []
  watch(options.changes, () => {
    const now = performance.now()
    const layout = { until: now + UNSEEN_MS, rows: shown, scrollTop: list.value?.scrollTop ?? 0 }
    former = [...former.filter(({ until }) => until > now), layout]
  })
  watch(options.rows, rows => (shown = rows), { flush: 'post' })
  // What one scrolls oneself is no surprise.
  useEventListener(list, 'wheel', () => (former = []), { passive: true })

  function keyAt({ rows, scrollTop }: Layout<T>, y: number): string | undefined {
    const offset = y - list.value!.getBoundingClientRect().top + scrollTop
    const row = rows.findLast(({ top }) => top <= offset)
    return row && offset < row.top + options.rowHeight() ? keyOf(row.item) : undefined
  }
  /** The rows have theirs below each other, but only the one under the pointer shows them. */
  let column: { left: number; right: number; command: string | undefined; name: string | null } | null = null
  let press: { x: number; y: number; target: Element; isLed: boolean } | null = null
  let meant: string | undefined
  /**
   * What was pressed, while the hand stays there. Only the same button of a row below may come under it and be pressed, too:
   * else the next press would take the whole folder, or everything.
   */
  let rest: { at: number; button: Element; name: string | null; place: DOMRect; below: string[] } | null =
    null
  let isIdle = false
  function isAtRest({ clientX: x, clientY: y, timeStamp }: MouseEvent): boolean {
    if (!rest || timeStamp - rest.at > SEEN_MS) return false
    const { bottom, left, right, top } = rest.place
    return x >= left && x <= right && y >= top && y <= bottom
  }
  useEventListener('pointermove', event => isAtRest(event) || (rest = null), { passive: true })
  useEventListener(
    list,
    'pointerdown',
    event => {
      const { clientX: x, clientY: y, pointerType, timeStamp } = event
      const target = event.target as Element
      isIdle = false
      // A finger covers what it goes for, and is lifted to look.
      if (pointerType === 'touch' || target.closest('[data-by-hand]')) return void (press = rest = null)
      const button = target.closest<HTMLElement>('[role="treeitem"] button')
      const found = keyAt({ rows: shown, scrollTop: list.value!.scrollTop }, y)
      let name = button?.getAttribute('aria-label') ?? null
      if (isAtRest(event)) {
        const isNext = name === rest!.name && found !== undefined && rest!.below.includes(found)
        isIdle = !isNext && button !== rest!.button
        press = null
        if (isIdle) return
        meant = found
      } else {
        const before = former.find(({ until }) => until > timeStamp)
        meant = before ? keyAt(before, y) : found
        press = { x, y, target, isLed: meant !== found }
        if (before && press.isLed) before.until = timeStamp + RUN_MS
        if (press.isLed) name = column?.name ?? null
      }
      if (!button) return
      const place = button.getBoundingClientRect()
      const at = shown.findIndex(({ item }) => keyOf(item) === meant)
      rest = { at: timeStamp, button, name, place, below: shown.slice(at + 1).map(({ item }) => keyOf(item)) }
      column = { left: place.left, right: place.right, command: button.dataset.tipCommand, name }
    },
    { capture: true },
  )
  useEventListener(
    list,
    ['mousedown', 'click', 'contextmenu'],
    event => {
      const { button, clientX: x, clientY: y, detail, target, type } = event
      if (isIdle && (type === 'mousedown' || (type === 'click' && detail > 0))) {
        event.preventDefault()
        return event.stopPropagation()
      }
      if (type === 'mousedown') return
      const isHere =
        (detail > 0 || button === 2) && press && Math.hypot(press.x - x, press.y - y) <= TREMBLE_PX
      // Its row may also have gone from under the finger before that was lifted.
      if (!isHere || !meant || (!press!.isLed && press!.target.contains(target as Element))) return
      event.preventDefault()
      event.stopPropagation()
      if (type === 'click')
        options.lead(meant, column && x >= column.left && x <= column.right ? column.command : undefined)
    },
    { capture: true },
  )
}
