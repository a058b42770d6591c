import { computed, type ComputedRef, watch } from 'vue'
import { sameList } from '@/model/app/lists.ts'
import { asTheyAre, keepOrder, type KeepPlaces } from '@/model/app/kept-places.ts'
import { useHandAmongRows } from './useHandAmongRows.ts'

/** A list that has just come into sight is still being read. */
const READ_MS = 1000
/** A hand that sets out so soon after a change goes to where a row stood before. */
const SEEN_MS = 500

interface Places {
  ids: readonly string[]
  changedAt: number
  /** How they stood before the last change. */
  before: readonly string[]
  cameAt: number
}

/** What sorts itself by time or state changes places while nobody is about to press it, and never from under a hand. */
export function useKeptPlaces<T>(
  isInSight: () => boolean,
  build: (keep: KeepPlaces) => T,
): { built: ComputedRef<T>; handlers: ReturnType<typeof useHandAmongRows>['handlers'] } {
  const { handlers, isSteady } = useHandAmongRows()
  let shown = new Map<string, Places>()
  watch(
    isSteady,
    areKept => {
      if (!areKept) return
      const now = performance.now()
      for (const places of shown.values())
        if (now - places.changedAt < SEEN_MS && now - places.cameAt > READ_MS) places.ids = places.before
    },
    { flush: 'sync' },
  )
  const built = computed(() => {
    const areKept = isSteady.value
    const last = shown
    shown = new Map()
    if (!isInSight()) return build(asTheyAre)
    const now = performance.now()
    let known: Set<string> | undefined
    const isKnown = (id: string) => (known ??= new Set([...last.values()].flatMap(({ ids }) => ids))).has(id)
    return build((list, items, idOf) => {
      const places = last.get(list)
      const isHeld = areKept && places && now - places.cameAt > READ_MS
      const order = isHeld ? keepOrder(items, idOf, places.ids, isKnown) : items
      const ids = order.map(idOf)
      const hasChanged = !places || !sameList(ids, places.ids)
      shown.set(list, {
        ids,
        changedAt: hasChanged ? now : places.changedAt,
        before: !places ? ids : hasChanged && now - places.changedAt > SEEN_MS ? places.ids : places.before,
        cameAt: places?.cameAt ?? now,
      })
      return order
    })
  })
  return { built, handlers }
}
