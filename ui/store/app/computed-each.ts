import { computed, type ComputedRef } from 'vue'

/** Caches a computed value for each record, so that a changed record only recomputes its own value. */
export function computedEach<Item extends WeakKey, Result>(
  workOut: (item: Item) => Result,
): (item: Item) => Result {
  const known = new WeakMap<Item, ComputedRef<Result>>()
  return item => {
    let result = known.get(item)
    if (!result) known.set(item, (result = computed(() => workOut(item))))
    return result.value
  }
}
