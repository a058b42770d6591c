import { useEventListener, useMutationObserver, useResizeObserver } from '@vueuse/core'
import { type Ref, ref } from 'vue'

/** How far below the rail's top the tile of the open space has its middle; null while it is scrolled away. */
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
  // With the next frame: in the midst of changes, all of them so far would be laid out.
  useMutationObserver(section, () => requestAnimationFrame(measure), {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: ['aria-current'],
  })
  useEventListener(section, 'scroll', measure, { passive: true })
  return middle
}
