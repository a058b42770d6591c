import { defaultRangeExtractor, type Range, useVirtualizer, type VirtualItem } from '@tanstack/vue-virtual'
import type { Task } from '@shared/contract/task-records.ts'
import { computed, type ComputedRef } from 'vue'

const GAP_PX = 8
const TITLE_PX = 38
const LINE_PX = 24

export interface ColumnCards {
  visible: ComputedRef<{ task: Task; index: number; top: number }[]>
  height: ComputedRef<number>
  /** Measures a card. Used as the card's `ref`, and needs a `data-index` there. */
  measure: (element: unknown) => void
}

/** Virtual list of a column's cards. One card stays mounted when it is scrolled out of view, such as the focused one. */
export function useColumnCards(of: {
  scroller: () => HTMLElement | null
  tasks: () => readonly Task[]
  keptId: () => string | null
}): ColumnCards {
  const keptIndex = computed(() => {
    const id = of.keptId()
    return id ? of.tasks().findIndex(task => task.id === id) : -1
  })
  const shape = computed(() => {
    const tasks = of.tasks()
    return {
      count: tasks.length,
      getItemKey: (index: number) => tasks[index]!.id,
      estimateSize: (index: number) => TITLE_PX + (tasks[index]!.body ? LINE_PX : 0),
    }
  })
  const virtualizer = useVirtualizer(
    computed(() => {
      const kept = keptIndex.value
      return {
        ...shape.value,
        getScrollElement: of.scroller,
        initialRect: { width: 0, height: 600 },
        gap: GAP_PX,
        paddingStart: GAP_PX / 2,
        paddingEnd: GAP_PX,
        overscan: 3,
        rangeExtractor(range: Range) {
          const indexes = defaultRangeExtractor(range)
          return kept < 0 || indexes.includes(kept) ? indexes : [...indexes, kept].toSorted((a, b) => a - b)
        },
      }
    }),
  )
  return {
    visible: computed(() =>
      virtualizer.value.getVirtualItems().flatMap(({ index, start }: VirtualItem) => {
        const task = of.tasks()[index]
        return task ? [{ task, index, top: start }] : []
      }),
    ),
    height: computed(() => virtualizer.value.getTotalSize()),
    measure: element => virtualizer.value.measureElement(element as Element | null),
  }
}
