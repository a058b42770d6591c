import { computed, type ComputedRef, onMounted, onScopeDispose, ref, type Ref, watch } from 'vue'

/** True once the component was painted: what takes long to draw then comes after what is looked for first. */
export function useFirstPaint(): Readonly<Ref<boolean>> {
  const isPainted = ref(false)
  onMounted(() => requestAnimationFrame(() => setTimeout(() => (isPainted.value = true))))
  return isPainted
}

const STEP = 20
/**
 * Of a long list at first only as many as there is room for, counted from the item that will be scrolled to. The others
 * follow in small steps once these were painted.
 */
export function useFirstItems<Item>(
  items: () => readonly Item[],
  room: () => number,
  isSelected: (item: Item) => boolean,
): ComputedRef<readonly Item[]> {
  const drawn = ref(items().findIndex(isSelected) + Math.ceil(room()))
  let timer: ReturnType<typeof setTimeout> | undefined
  function grow(): void {
    if (drawn.value >= items().length) drawn.value = Infinity
    else {
      drawn.value += STEP
      timer = setTimeout(grow)
    }
  }
  watch(useFirstPaint(), grow)
  onScopeDispose(() => clearTimeout(timer))
  return computed(() => (drawn.value < items().length ? items().slice(0, drawn.value) : items()))
}
