import { useEventListener, useMutationObserver, useResizeObserver } from '@vueuse/core'
import { type Ref, ref } from 'vue'

/** Vertical center of the open space's tile, relative to the rail; null while it is scrolled out of view. */
export function useRailSelectionReflection(
  rail: Readonly<Ref<HTMLElement | null>>,
  section: Readonly<Ref<HTMLElement | null>>,
): Readonly<Ref<number | null>> {
  const middle = ref<number | null>(null)

  function measure(): void {
    const tile = section.value?.querySelector('[aria-current="page"]')?.getBoundingClientRect()
    const visible = section.value?.getBoundingClientRect()
    const isShown = tile?.height && visible && tile.bottom > visible.top && tile.top < visible.bottom
    const top = rail.value?.getBoundingClientRect().top ?? 0
    middle.value = isShown ? tile.top + tile.height / 2 - top : null
  }
  useResizeObserver([rail, section], measure)
  // Measure in the next frame. Measuring now would force a layout for each change.
  useMutationObserver(section, () => requestAnimationFrame(measure), {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: ['aria-current'],
  })
  useEventListener(section, 'scroll', measure, { passive: true })
  return middle
}
