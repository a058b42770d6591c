import { computed, type ComputedRef } from 'vue'

/** Works something out of each record, and anew only of the one that has changed. */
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
