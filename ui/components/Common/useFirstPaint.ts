import { computed, type ComputedRef, onMounted, ref, type Ref, watch } from 'vue'

/** True once the component was painted: what takes long to draw then comes after what is looked for first. */
export function useFirstPaint(): Readonly<Ref<boolean>> {
  const isPainted = ref(false)
  onMounted(() => requestAnimationFrame(() => setTimeout(() => (isPainted.value = true))))
  return isPainted
}

/** Of a long list only as many as somebody has scrolled to, with the selected one and what follows it. */
export function useReachedItems<Item>(
  items: () => readonly Item[],
  /** How many there is room for. */
  room: () => number,
  isSelected: (item: Item) => boolean,
): {
  drawn: ComputedRef<readonly Item[]>
  reachTo: (count: number) => void
  /** The list begins anew, as it does with other items in it. */
  restart: () => void
} {
  const reach = ref(0)
  const selected = computed(() => items().findIndex(isSelected))
  const count = computed(() => Math.max(reach.value, selected.value + 1 + Math.ceil(room())))
  // What is drawn stays when an earlier one is selected.
  watch(count, drawn => (reach.value = drawn), { immediate: true })
  return {
    drawn: computed(() => (count.value < items().length ? items().slice(0, count.value) : items())),
    reachTo: wanted => (reach.value = Math.max(reach.value, Math.ceil(wanted))),
    restart: () => (reach.value = 0),
  }
}
