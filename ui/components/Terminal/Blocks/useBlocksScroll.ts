import { computed, type ComputedRef, nextTick, type Ref, ref, watch } from 'vue'
import { useScrollPinning } from '@/components/Common/useScrollPinning.ts'
import { type BlockList, type BlockListItem, findItemAt } from '@/model/terminals/blocks/block-list-items.ts'
import { type BlockPosition, findItemOf } from '@/model/terminals/blocks/block-selection.ts'

/** Share of the visible height that a page key scrolls. */
const PAGE = 0.875
/** Height to render above and below the visible area, in pixels. */
const OVERSCAN = 400
const FOLLOW_PX = 24

export interface PlacedItem {
  item: BlockListItem
  top: number
}
export interface BlocksScroll {
  scroller: Ref<HTMLElement | null>
  content: Ref<HTMLElement | null>
  scrollTop: Ref<number>
  placed: ComputedRef<readonly PlacedItem[]>
  showFollowOutput: Readonly<Ref<boolean>>
  followOutput: () => void
  /** Scrolls at once, and stops following the output. */
  scrollToOffset: (offset: number) => void
  /** Scrolls up with -1 and down with 1. At the end, the list follows the output again. */
  scrollByPage: (step: -1 | 1) => void
  /** Keeps the visible rows in place when content above them has grown. */
  shiftScroll: (pixels: number) => void
}

export function useBlocksScroll(
  list: () => BlockList,
  {
    cellHeight,
    held,
    onRange,
  }: {
    cellHeight: () => number
    /** Ends of the selection. They are always rendered, because the browser would otherwise shorten the selection. */
    held: () => readonly BlockPosition[]
    onRange: (first: number, last: number) => void
  },
): BlocksScroll {
  const pinning = useScrollPinning(Math.max(FOLLOW_PX, cellHeight()))
  const { scrollRef: scroller, contentRef: content, isPinned } = pinning
  const scrollTop = ref(0)
  const height = ref(0)

  /** Whether the list was scrolled up by something other than the person, such as the Tab key, while it follows the output. */
  const isAway = ref(false)

  function read(): void {
    const { clientHeight = 0, scrollHeight = 0, scrollTop: top = 0 } = scroller.value ?? {}
    const isUp = isAway.value || top < scrollTop.value
    isAway.value = isUp && scrollHeight - top - clientHeight > FOLLOW_PX
    scrollTop.value = top
    height.value = clientHeight
  }
  const sizes = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(read)
  watch(scroller, (element, _, onCleanup) => {
    if (!element) return
    element.addEventListener('scroll', read, { passive: true })
    // A new observer also reports the element's current size.
    sizes?.observe(element)
    onCleanup(() => {
      element.removeEventListener('scroll', read)
      sizes?.disconnect()
    })
  })

  const range = computed<[number, number]>(before => {
    const now = list()
    // While the list follows the output, its end is rendered, wherever it is scrolled at the moment.
    const end = now.offsets.at(-1)!
    const isAtEnd = isPinned.value && !isAway.value
    const top = isAtEnd ? end - height.value : scrollTop.value
    const first = findItemAt(now, top - OVERSCAN)
    const last = findItemAt(now, (isAtEnd ? end : top + height.value) + OVERSCAN)
    return before?.[0] === first && before[1] === last ? before : [first, last]
  })
  const heldIndexes = computed(() => held().map(place => findItemOf(list().items, place)))
  const placed = computed(() => {
    const { items, offsets } = list()
    const [first, last] = range.value
    const indexes = new Set(heldIndexes.value.filter(index => index >= 0 && index < items.length))
    for (let index = first; index <= last && index < items.length; index++) indexes.add(index)
    return [...indexes]
      .toSorted((one, other) => one - other)
      .map(index => ({ item: items[index]!, top: offsets[index]! }))
  })
  watch(range, ([first, last]) => onRange(first, last), { immediate: true })

  // Newly rendered rows, or a folded command, must not move the rows that the person is reading.
  watch(list, (now, before) => {
    const element = scroller.value
    if (!element || isPinned.value || !before.items.length) return
    const at = findItemAt(before, element.scrollTop)
    const anchor = before.items[at]!
    const index = now.items.findIndex(({ id }) => id === anchor.id)
    const shift = index < 0 ? 0 : now.offsets[index]! - before.offsets[at]!
    if (shift) void nextTick(() => (element.scrollTop += shift))
  })
  watch(() => list().offsets.at(-1), pinning.notifyContentChanged, { flush: 'post' })

  return {
    scroller,
    content,
    scrollTop,
    placed,
    showFollowOutput: pinning.isFarFromBottom,
    followOutput: () => pinning.scrollToBottom(true),
    scrollToOffset: pinning.scrollToOffset,
    scrollByPage(step) {
      const area = scroller.value
      if (!area) return
      const top = Math.max(0, area.scrollTop + step * PAGE * area.clientHeight)
      if (top + area.clientHeight >= area.scrollHeight) pinning.scrollToBottom()
      else pinning.scrollToOffset(top)
    },
    shiftScroll(pixels) {
      if (scroller.value) scroller.value.scrollTop += pixels
    },
  }
}
