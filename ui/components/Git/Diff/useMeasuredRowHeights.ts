import { nextTick, type Ref, shallowRef } from 'vue'
import type { MeasuredHeight, MeasuredHeights } from '@/model/git/diff/diff-row-sizes.ts'

export interface MeasuredRowHeights {
  heights: Readonly<Ref<MeasuredHeights>>
  measure: (rowId: string, signature: string, height: number) => void
  clear: () => void
  keep: (isKept: (rowId: string) => boolean) => void
}

export function useMeasuredRowHeights(): MeasuredRowHeights {
  const heights = shallowRef<MeasuredHeights>(new Map())
  const pending = new Map<string, MeasuredHeight>()

  return {
    heights,
    measure(rowId, signature, height) {
      const whole = Math.ceil(height)
      const known = pending.get(rowId) ?? heights.value.get(rowId)
      if (whole <= 0 || (known?.height === whole && known.signature === signature)) return
      pending.set(rowId, { height: whole, signature })
      if (pending.size > 1) return
      void nextTick(() => {
        if (pending.size) heights.value = new Map([...heights.value, ...pending])
        pending.clear()
      })
    },
    clear() {
      pending.clear()
      if (heights.value.size) heights.value = new Map()
    },
    keep(isKept) {
      const kept = [...heights.value].filter(([rowId]) => isKept(rowId))
      if (kept.length < heights.value.size) heights.value = new Map(kept)
    },
  }
}
