import { computed, type ComputedRef, watch } from 'vue'
import { sameList } from '@/model/app/lists.ts'
import { asTheyAre, keepOrder, type KeepPlaces, withNewNames } from '@/model/app/kept-places.ts'
import { UNSEEN_MS, useHandAmongRows } from './useHandAmongRows.ts'

/** A list that has just come into sight is still being read. */
const READ_MS = 300
/** Who has had so long knows what stands there. */
const SEEN_MS = 1500

interface Places {
  ids: readonly string[]
  items: readonly unknown[]
  /** What has gone with the last change. */
  lost: readonly unknown[]
  changedAt: number
  /** How they stood before the last change. */
  before: readonly string[]
  cameAt: number
}

/**
 * What sorts itself by time or state changes places only while it is in sight and no hand is in it: who comes back to it presses
 * where a row stood before.
 */
export function useKeptPlaces<T>(
  isInSight: () => boolean,
  build: (keep: KeepPlaces) => T,
): {
  built: ComputedRef<T>
  /** Such an item only keeps its place for the others. */
  isGone: (item: unknown) => boolean
  handlers: ReturnType<typeof useHandAmongRows>['handlers']
} {
  const { expectHand, handlers, isActing, isSteady } = useHandAmongRows()
  let shown = new Map<string, Places>()
  const firstShownAt = new Map<string, number>()
  let goneItems = new Set<unknown>()
  watch(
    isSteady,
    areKept => {
      if (!areKept) return
      const now = performance.now()
      for (const places of shown.values())
        if (now - places.changedAt < UNSEEN_MS && now - places.cameAt > READ_MS) places.ids = places.before
    },
    { flush: 'sync' },
  )
  // Who opens it again goes for a row from memory, and must not find another order there than the one that they see.
  watch(isInSight, isShown => isShown && expectHand(SEEN_MS), { flush: 'sync' })
  const built = computed<T>(seen => {
    const areKept = isSteady.value
    if (!isInSight()) return shown.size ? seen! : build(asTheyAre)
    const last = shown
    const now = performance.now()
    const isKnown = (id: string) => now - (firstShownAt.get(id) ?? now) > SEEN_MS
    /** What has gone stands there until then, too: without it the others would move up. */
    function attempt(elsewhere: ReadonlySet<string>): T {
      const there = new Set<string>()
      const gone = new Set<string>()
      shown = new Map()
      goneItems = new Set()
      const result = build((list, items, idOf, { placesNew = false, isRenamed } = {}) => {
        const places = last.get(list)
        const isHeld = areKept && places && now - places.cameAt > READ_MS
        const present = new Set(items.map(idOf))
        present.forEach(id => there.add(id))
        const lost = [...(places?.items ?? []), ...(places?.lost ?? [])].filter(
          item => !present.has(idOf(item as (typeof items)[number])),
        ) as typeof items
        const kept = isHeld ? places.ids : []
        const stood = isRenamed && lost.length ? withNewNames(kept, lost, items, idOf, isRenamed) : kept
        const left = lost.filter(item => {
          const id = idOf(item)
          const isLeft = !isActing() && stood.includes(id)
          return isLeft && !there.has(id) && !elsewhere.has(id) && gone.add(id)
        })
        for (const item of left) goneItems.add(item)
        const isPlaced = (id: string) => placesNew || isKnown(id)
        const order = isHeld ? keepOrder([...items, ...left], idOf, stood, isPlaced) : items
        const ids = order.map(idOf)
        for (const id of ids) if (!firstShownAt.has(id)) firstShownAt.set(id, now)
        const hasChanged = !places || !sameList(ids, places.ids)
        const before = !places
          ? ids
          : hasChanged && now - places.changedAt > UNSEEN_MS
            ? places.ids
            : places.before
        shown.set(list, {
          ids,
          items: order,
          lost: lost.filter(item => !left.includes(item) && before.includes(idOf(item))),
          changedAt: hasChanged ? now : places.changedAt,
          before,
          cameAt: places?.cameAt ?? now,
        })
        return order
      })
      const moved = [...gone].filter(id => there.has(id))
      return moved.length ? attempt(new Set([...elsewhere, ...moved])) : result
    }
    return attempt(new Set())
  })
  return { built, isGone: item => goneItems.has(item), handlers }
}
