import { computed, type ComputedRef } from 'vue'

/** A computed value per record, so that a change only recomputes that of the changed record. */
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
