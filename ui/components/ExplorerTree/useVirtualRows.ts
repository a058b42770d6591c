import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, readonly, type Ref, ref, watch } from 'vue'
import { useFirstPaint } from '../Common/useFirstPaint.ts'
import { useObservedSize } from '../Common/useObservedSize.ts'

/** Rows up to this distance outside the view are also rendered, but only after the first paint. */
const MARGIN_PX = 240

export interface VirtualRow<T> {
  row: T
  index: number
  top: number
}
export interface VirtualRows<T> {
  visible: ComputedRef<VirtualRow<T>[]>
  height: ComputedRef<number>
  /** Height of the visible list; 0 while it is hidden. */
  viewHeight: Readonly<Ref<number>>
  scrollTop: Readonly<Ref<number>>
  /** Index of the row at this distance from the top. Below the last row, this is the number of rows. */
  indexAt: (offset: number) => number
  topOf: (index: number) => number
  /** Makes a row visible, if it isn't. Scrolls as little as possible, or with `centered` puts the row into the middle. */
  scrollToIndex: (index: number, options?: { coveredTop?: number; centered?: boolean }) => void
}

/** Renders only the visible rows of a list. Their heights must be known. */
export function useVirtualRows<T>(
  list: Readonly<Ref<HTMLElement | null>>,
  rows: () => readonly T[],
  heightOf: (row: T, index: number) => number,
): VirtualRows<T> {
  const scrollTop = ref(0)
  useEventListener(list, 'scroll', () => (scrollTop.value = list.value?.scrollTop ?? 0), { passive: true })
  watch(list, () => (scrollTop.value = 0))
  const { height: viewHeight } = useObservedSize(list)
  const isPainted = useFirstPaint()
  const tops = computed(() => {
    const all = [0]
    rows().forEach((row, index) => all.push(all[index]! + heightOf(row, index)))
    return all
  })
  function indexAt(offset: number): number {
    let [low, high] = [0, rows().length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (tops.value[middle + 1]! <= offset) low = middle + 1
      else high = middle
    }
    return low
  }
  return {
    viewHeight,
    scrollTop: readonly(scrollTop),
    indexAt,
    topOf: index => tops.value[index]!,
    height: computed(() => tops.value.at(-1)!),
    visible: computed(() => {
      const margin = isPainted.value ? MARGIN_PX : 0
      const first = indexAt(scrollTop.value - margin)
      const last = indexAt(scrollTop.value + (viewHeight.value || 800) + margin)
      return rows()
        .slice(first, last + 1)
        .map((row, i) => ({ row, index: first + i, top: tops.value[first + i]! }))
    }),
    scrollToIndex(index, { coveredTop = 0, centered = false } = {}) {
      const [top, bottom] = [tops.value[index], tops.value[index + 1]]
      const element = list.value
      if (!element || top === undefined || bottom === undefined) return
      // Take the padding of the list into account, which is above the first and below the last row.
      const inset = Number.parseFloat(getComputedStyle(element).paddingTop) || 0
      const room = element.clientHeight - 2 * inset
      const isAbove = top - coveredTop < element.scrollTop
      if (!isAbove && bottom <= element.scrollTop + room) return
      if (centered) element.scrollTop = (top + bottom - room) / 2
      else element.scrollTop = isAbove ? top - coveredTop : bottom - room
      // Update this at once. The scroll event comes later, and the rows would be rendered one frame after the scrolling.
      scrollTop.value = element.scrollTop
    },
  }
}
