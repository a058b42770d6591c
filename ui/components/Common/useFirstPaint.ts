import { computed, type ComputedRef, onMounted, ref, type Ref, watch } from 'vue'

/** True after the first paint of the component. Slow parts are rendered afterwards. */
export function useFirstPaint(): Readonly<Ref<boolean>> {
  const isPainted = ref(false)
  onMounted(() => requestAnimationFrame(() => setTimeout(() => (isPainted.value = true))))
  return isPainted
}

/** Renders only the part of a long list to which the person has scrolled, and at least up to the selected item. */
export function useReachedItems<Item>(
  items: () => readonly Item[],
  room: () => number,
  isSelected: (item: Item) => boolean,
): {
  drawn: ComputedRef<readonly Item[]>
  reachTo: (count: number) => void
  /** Call when the list gets other items. */
  restart: () => void
} {
  const reach = ref(0)
  const selected = computed(() => items().findIndex(isSelected))
  const count = computed(() => Math.max(reach.value, selected.value + 1 + Math.ceil(room())))
  // Keep what is rendered when an earlier item is selected.
  watch(count, drawn => (reach.value = drawn), { immediate: true })
  return {
    drawn: computed(() => (count.value < items().length ? items().slice(0, count.value) : items())),
    reachTo: wanted => (reach.value = Math.max(reach.value, Math.ceil(wanted))),
    restart: () => (reach.value = 0),
  }
}
