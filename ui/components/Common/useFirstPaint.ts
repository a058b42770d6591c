import { computed, type ComputedRef, onMounted, ref, type Ref, watch } from 'vue'

/** Becomes true after the first paint of the component. Slow parts can be rendered then. */
export function useFirstPaint(): Readonly<Ref<boolean>> {
  const isPainted = ref(false)
  onMounted(() => requestAnimationFrame(() => setTimeout(() => (isPainted.value = true))))
  return isPainted
}

/** Renders only the beginning of a long list: as far as the person has scrolled, and at least up to the selected item. */
export function useReachedItems<Item>(
  items: () => readonly Item[],
  room: () => number,
  isSelected: (item: Item) => boolean,
): {
  drawn: ComputedRef<readonly Item[]>
  reachTo: (count: number) => void
  /** Call this when the list shows other items. */
  restart: () => void
} {
  const reach = ref(0)
  const selected = computed(() => items().findIndex(isSelected))
  const count = computed(() => Math.max(reach.value, selected.value + 1 + Math.ceil(room())))
  // Don't render less again, for example when an earlier item is selected.
  watch(count, drawn => (reach.value = drawn), { immediate: true })
  return {
    drawn: computed(() => (count.value < items().length ? items().slice(0, count.value) : items())),
    reachTo: wanted => (reach.value = Math.max(reach.value, Math.ceil(wanted))),
    restart: () => (reach.value = 0),
  }
}
