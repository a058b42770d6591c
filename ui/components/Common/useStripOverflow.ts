import { useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, ref, watch } from 'vue'

/** Width of the button for all tabs. It disappears only when the tabs also fit without it. */
const LIST_PX = 40

/** Detects whether the tabs of a strip fit, and fades the edges behind which there are more. */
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
    // A hidden strip has no width. Without the button for all tabs, it would come back wider and scrolled.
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
