import { computed, shallowReactive, watch } from 'vue'
import { FIELDS } from '@/platform/hand.ts'

/** Position of the toasts above the workspace: the center of their top edge, in pixels. */
export interface NoticePlace {
  center: number
  top: number
}

const PRESSED =
  'button, a, label, summary, [role="button"], [role="row"], [role="treeitem"], [role="option"], [role="tab"]'
/** Dialogs outside of panes. Toasts must not cover their text. */
const QUESTION = '[role="dialog"]:not([data-glance-host], [data-pane-overlay-type]), [role="alertdialog"]'
const TOASTS = '.velmora-toast-overlay'
const WIDTH = 576
const EDGE = 8
const TOP = 80
const STEP = 16
/** In a large text field, toasts avoid only this much at the top. */
const WRITTEN_HEIGHT = 240

/** Elements whose buttons the person needs next, such as the banner of a stopped merge. Toasts avoid them. */
const waiting = shallowReactive(new Set<Element>())
export const waitingCount = computed(() => waiting.size)
/** Keeps toasts away from an element whose buttons the person needs next. */
export function useRoomFromNotices(find: () => Element | null): void {
  watch(
    find,
    (element, _, onCleanup) => {
      if (!element) return
      waiting.add(element)
      onCleanup(() => waiting.delete(element))
    },
    { immediate: true, flush: 'post' },
  )
}

/** Lists the visible elements, with the cost of covering each. Buttons can wait until a toast is gone, but text fields can't. */
function findCovered(holder: Element | null) {
  const all = [...document.querySelectorAll(`${FIELDS}, ${PRESSED}, ${QUESTION}`), ...waiting]
  return all.flatMap(element => {
    const { bottom, height, left, right, top } = element.getBoundingClientRect()
    if (!height || bottom < TOP || top > innerHeight || right < 0 || left > innerWidth) return []
    if (!element.checkVisibility({ visibilityProperty: true }) || element.closest(`[inert], ${TOASTS}`))
      return []
    const isField = element.matches(FIELDS)
    const isKeptFree = isField || element.matches(QUESTION) || waiting.has(element)
    const cost = element === holder && isField ? 10_000 : isKeptFree ? 100 : 1
    return [{ left, right, top, bottom: isField ? Math.min(bottom, top + WRITTEN_HEIGHT) : bottom, cost }]
  })
}

export const isTakenUp = (holder: Element | null | undefined): boolean =>
  !!holder && (holder.matches(FIELDS) || !!holder.closest(QUESTION))

/** Finds the place where `count` toasts cover as little as possible. They stay at `last` if it is free. */
export function findNoticePlace(
  count: number,
  holder: Element | null,
  last: NoticePlace | null,
): NoticePlace {
  const covered = findCovered(holder)
  const height = 40 + 56 * count
  const side = WIDTH / 2 + EDGE
  const lowest = innerHeight - height - EDGE
  const costOf = ({ center, top }: NoticePlace) => {
    if (top > lowest || center + side > innerWidth) return Infinity
    return covered.reduce((sum, box) => {
      const isUnder =
        Math.abs(box.left + box.right - 2 * center) < box.right - box.left + WIDTH &&
        box.top < top + height &&
        box.bottom > top
      return isUnder ? sum + box.cost : sum
    }, 0)
  }
  let best = last ?? { center: innerWidth / 2, top: TOP }
  let least = costOf(best)
  for (let top = TOP; top <= lowest && least > 0; top += STEP)
    for (const center of [innerWidth / 2, innerWidth - side, side]) {
      const cost = costOf({ center, top })
      if (cost < least) [best, least] = [{ center, top }, cost]
    }
  return best
}
