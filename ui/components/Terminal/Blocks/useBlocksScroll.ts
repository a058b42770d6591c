import { computed, type ComputedRef, nextTick, type Ref, ref, watch } from 'vue'
import { useScrollPinning } from '@/components/Common/useScrollPinning.ts'
import { type BlockList, type BlockListItem, findItemAt } from '@/model/terminals/blocks/block-list-items.ts'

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
  { cellHeight, onRange }: { cellHeight: () => number; onRange: (first: number, last: number) => void },
): BlocksScroll {
  const pinning = useScrollPinning(Math.max(FOLLOW_PX, cellHeight()))
  const { scrollRef: scroller, contentRef: content, isPinned } = pinning
  const scrollTop = ref(0)
  const height = ref(0)

  function read(): void {
    scrollTop.value = scroller.value?.scrollTop ?? 0
    height.value = scroller.value?.clientHeight ?? 0
  }
  const sizes = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(read)
  watch(scroller, (element, _, onCleanup) => {
    if (!element) return
    element.addEventListener('scroll', read, { passive: true })
    sizes?.observe(element)
    read()
    onCleanup(() => {
      element.removeEventListener('scroll', read)
      sizes?.disconnect()
    })
  })

  const range = computed<[number, number]>(before => {
    const now = list()
    // What follows the output lies at the end, wherever it was scrolled to so far.
    const end = now.offsets.at(-1)!
    const top = isPinned.value ? end - height.value : scrollTop.value
    const first = findItemAt(now, top - OVERSCAN)
    const last = findItemAt(now, (isPinned.value ? end : top + height.value) + OVERSCAN)
    return before?.[0] === first && before[1] === last ? before : [first, last]
  })
  const placed = computed(() => {
    const { items, offsets } = list()
    const [first, last] = range.value
    return items.slice(first, last + 1).map((item, index) => ({ item, top: offsets[first + index]! }))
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
