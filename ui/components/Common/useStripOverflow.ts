import { useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, ref, watch } from 'vue'

/** Width of the button that lists all tabs. It disappears only when the tabs have enough room without this space, too. */
const LIST_PX = 40

/** Detects whether all tabs of a strip are visible. If not, fades the edge behind which there are more. */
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
    // Don't measure a hidden strip, as its width is 0. Otherwise the button that lists all tabs would disappear, and the strip
    // would be wider and scrolled when it is shown again.
    if (!strip.value?.clientWidth) return
    const { scrollLeft, scrollWidth, clientWidth } = strip.value
    isOverflowing.value = scrollWidth > clientWidth + 1 + (isOverflowing.value ? LIST_PX : 0)
    hidden.value = { left: scrollLeft > 0, right: scrollLeft + clientWidth < scrollWidth - 1 }
  }
  useEventListener(strip, 'scroll', measure, { passive: true })
  // The observer also reports the initial size, so no separate first call is needed.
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
