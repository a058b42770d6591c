import { type Ref, shallowRef } from 'vue'
import { type MeasuredRowHeights, useMeasuredRowHeights } from './useMeasuredRowHeights.ts'

/** Measured heights of review threads, and which of them were expanded or collapsed. */
export interface InlineThreadHeights extends MeasuredRowHeights {
  overrides: Readonly<Ref<ReadonlyMap<string, boolean>>>
  setExpanded: (rowId: string, expanded: boolean) => void
  keepFiles: (keys: ReadonlySet<string>) => void
}

const PREFIX = 'comment:'

export function useInlineThreadHeights(): InlineThreadHeights {
  const measured = useMeasuredRowHeights()
  const overrides = shallowRef<ReadonlyMap<string, boolean>>(new Map())
  return {
    ...measured,
    overrides,
    setExpanded(rowId, expanded) {
      overrides.value = new Map(overrides.value).set(rowId, expanded)
    },
    clear() {
      measured.clear()
      if (overrides.value.size) overrides.value = new Map()
    },
    keepFiles(keys) {
      const isKept = (rowId: string) => keys.has(rowId.slice(PREFIX.length, rowId.lastIndexOf('::')))
      measured.keep(isKept)
      const kept = [...overrides.value].filter(([rowId]) => isKept(rowId))
      if (kept.length < overrides.value.size) overrides.value = new Map(kept)
    },
  }
}
