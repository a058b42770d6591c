import { computed, shallowReactive, watch } from 'vue'
import { FIELDS } from '@/platform/hand.ts'

/** Where messages stand over the workspace: the middle of their upper edge, in the window's pixels. */
export interface NoticePlace {
  center: number
  top: number
}

const PRESSED =
  'button, a, label, summary, [role="button"], [role="row"], [role="treeitem"], [role="option"], [role="tab"]'
/** Also what is only read there has to be read now. */
const QUESTION = '[role="dialog"]:not([data-glance-host], [data-pane-overlay-type]), [role="alertdialog"]'
const TOASTS = '.velmora-toast-overlay'
const WIDTH = 576
const EDGE = 8
/** Below the tabs and the heads of the panes. */
const TOP = 80
const STEP = 16
/** In a whole page of text mostly its beginning is seen, and written in. */
const WRITTEN_HEIGHT = 240

/** What waits for the person, such as a merge that has stopped. */
const waiting = shallowReactive(new Set<Element>())
export const waitingCount = computed(() => waiting.size)
/** For a component whose buttons the person needs next: no message comes to lie over it, nor stays there. */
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

/** What is in sight, and what it costs to lie over it: what one presses can wait for a moment, what one writes can't. */
function findCovered(holder: Element | null) {
  const all = [...document.querySelectorAll(`${FIELDS}, ${PRESSED}, ${QUESTION}`), ...waiting]
  return all.flatMap(element => {
    const { bottom, height, left, right, top } = element.getBoundingClientRect()
    if (!height || bottom < TOP || top > innerHeight || right < 0 || left > innerWidth) return []
    if (!element.checkVisibility({ visibilityProperty: true }) || element.closest(`[inert], ${TOASTS}`))
      return []
    const isField = element.matches(FIELDS)
    const isMeant = isField || element.matches(QUESTION) || waiting.has(element)
    const cost = element === holder && isField ? 10_000 : isMeant ? 100 : 1
    return [{ left, right, top, bottom: isField ? Math.min(bottom, top + WRITTEN_HEIGHT) : bottom, cost }]
  })
}

/** Somebody has turned to something that no message may cover. */
export const isTakenUp = (holder: Element | null | undefined): boolean =>
  !!holder && (holder.matches(FIELDS) || !!holder.closest(QUESTION))

/**
 * Where `count` messages lie over nothing that one writes in or presses, or over as little as the window allows. They
 * stay at `last`, where one looks for them, as long as that is free.
 */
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
