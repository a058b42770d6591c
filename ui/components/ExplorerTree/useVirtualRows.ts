import { useElementSize, useScroll } from '@vueuse/core'
import { computed, type ComputedRef, type Ref } from 'vue'

/** Rows beyond the edges that are there before they are seen. */
const MARGIN_PX = 240

export interface VirtualRow<T> {
  row: T
  index: number
  top: number
}

/** Builds only the rows that can be seen; their heights are known beforehand. */
export function useVirtualRows<T>(
  list: Readonly<Ref<HTMLElement | null>>,
  rows: () => readonly T[],
  heightOf: (row: T, index: number) => number,
): {
  visible: ComputedRef<VirtualRow<T>[]>
  height: ComputedRef<number>
  scrollTop: Ref<number>
  scrollToIndex: (index: number, coveredTop?: number) => void
} {
  const { y: scrollTop } = useScroll(list)
  const { height: viewHeight } = useElementSize(list)
  const tops = computed(() => {
    const all = [0]
    rows().forEach((row, index) => all.push(all[index]! + heightOf(row, index)))
    return all
  })
  function findIndex(offset: number): number {
    let [low, high] = [0, rows().length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (tops.value[middle + 1]! <= offset) low = middle + 1
      else high = middle
    }
    return low
  }
  return {
    scrollTop,
    height: computed(() => tops.value.at(-1)!),
    visible: computed(() => {
      const first = findIndex(scrollTop.value - MARGIN_PX)
      const last = findIndex(scrollTop.value + (viewHeight.value || 800) + MARGIN_PX)
      return rows()
        .slice(first, last + 1)
        .map((row, i) => ({ row, index: first + i, top: tops.value[first + i]! }))
    }),
    scrollToIndex(index, coveredTop = 0) {
      const [top, bottom] = [tops.value[index], tops.value[index + 1]]
      if (!list.value || top === undefined || bottom === undefined) return
      if (top - coveredTop < scrollTop.value) list.value.scrollTop = top - coveredTop
      else if (bottom > scrollTop.value + list.value.clientHeight)
        list.value.scrollTop = bottom - list.value.clientHeight
    },
  }
}
