import { useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, ref, watch } from 'vue'

/** At least so much room the list of all tabs takes from them; once they fit without it, it goes. */
const LIST_PX = 40

/** Tabs that are out of sight are told by the edge behind which they are. */
export function useStripOverflow(
  strip: Ref<HTMLElement | null>,
  tabs: () => readonly unknown[],
): {
  isOverflowing: Readonly<Ref<boolean>>
  fade: ComputedRef<{ maskImage: string } | undefined>
} {
  const isOverflowing = ref(false)
  const hidden = ref({ left: false, right: false })
  function measure(): void {
    // Out of sight it has no width: without the list beside it, it would come back wider and scrolled to another place.
    if (!strip.value?.clientWidth) return
    const { scrollLeft, scrollWidth, clientWidth } = strip.value
    isOverflowing.value = scrollWidth > clientWidth + 1 + (isOverflowing.value ? LIST_PX : 0)
    hidden.value = { left: scrollLeft > 0, right: scrollLeft + clientWidth < scrollWidth - 1 }
  }
  useEventListener(strip, 'scroll', measure, { passive: true })
  // It tells of the first size too, when the page has been laid out anyway.
  useResizeObserver(strip, measure)
  watch(tabs, measure, { flush: 'post' })
  const fade = computed(() => {
    const [left, right] = [hidden.value.left ? 24 : 0, hidden.value.right ? 24 : 0]
    if (!left && !right) return undefined
    return {
      maskImage: `linear-gradient(to right, transparent, black ${left}px, black calc(100% - ${right}px), transparent)`,
    }
  })
  return { fade, isOverflowing }
}
