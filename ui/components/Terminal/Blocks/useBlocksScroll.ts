import { computed, type ComputedRef, nextTick, type Ref, ref, watch } from 'vue'
import { useScrollPinning } from '@/components/Common/useScrollPinning.ts'
import { type BlockList, type BlockListItem, findItemAt } from '@/model/terminals/blocks/block-list-items.ts'
import { type BlockPosition, findItemOf } from '@/model/terminals/blocks/block-selection.ts'

/** Of what is in sight, as much as a page key moves elsewhere. */
const PAGE = 0.875
/** Drawn beyond what is in sight, in pixels. */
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
  /** The items to be drawn. */
  placed: ComputedRef<readonly PlacedItem[]>
  showFollowOutput: Readonly<Ref<boolean>>
  followOutput: () => void
  /** At once, and without following the output any longer. */
  scrollToOffset: (offset: number) => void
  /** Up with -1, down with 1. At the end it follows the output again. */
  scrollByPage: (step: -1 | 1) => void
  /** Keeps what is in sight where it is while something grows above it. */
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
    /** What is selected ends there: without those places in the page the browser would shorten it. */
    held: () => readonly BlockPosition[]
    onRange: (first: number, last: number) => void
  },
): BlocksScroll {
  const pinning = useScrollPinning(Math.max(FOLLOW_PX, cellHeight()))
  const { scrollRef: scroller, contentRef: content, isPinned } = pinning
  const scrollTop = ref(0)
  const height = ref(0)

  /** It follows the end, and yet something else led up, such as a Tab key. */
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
    // Hears of the first size, too.
    sizes?.observe(element)
    onCleanup(() => {
      element.removeEventListener('scroll', read)
      sizes?.disconnect()
    })
  })

  const range = computed<[number, number]>(before => {
    const now = list()
    // What follows the output lies at the end, wherever it was scrolled to so far.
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

  // Rows that are made only now, or a command that is folded, must not move what the person reads.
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
    scrollToOffset: offset => pinning.scrollToOffset(offset, false),
    scrollByPage(step) {
      const area = scroller.value
      if (!area) return
      const top = Math.max(0, area.scrollTop + step * PAGE * area.clientHeight)
      if (top + area.clientHeight >= area.scrollHeight) pinning.scrollToBottom()
      else pinning.scrollToOffset(top, false)
    },
    shiftScroll(pixels) {
      if (scroller.value) scroller.value.scrollTop += pixels
    },
  }
}
