/*
 * Supplies the row heights in pixels, read from CSS custom properties. They come from the
 * document's root element at first, as the list may not be mounted yet, and from the list itself
 * whenever it is resized.
 */
import { useResizeObserver } from '@vueuse/core'
import { type Ref, shallowRef } from 'vue'
import type { ExplorerRowHeights } from '@/model/explorer/flat-rows.ts'

/** The rows' heights are defined in CSS. Read them from there, as the list must know them to render only its visible rows. */
const PROPERTIES: Record<keyof ExplorerRowHeights, [property: string, fallback: number]> = {
  project: ['--explorer-band-project', 34],
  group: ['--explorer-band-group', 40],
  leaf: ['--explorer-row-leaf', 32],
  separator: ['--explorer-project-separator-gap', 48],
}
function readHeights(element: HTMLElement): ExplorerRowHeights {
  const style = getComputedStyle(element)
  const read = ([property, fallback]: [string, number]) => {
    const px = Number.parseFloat(style.getPropertyValue(property))
    // A missing property parses to NaN, which fails the comparison like zero does. Units are
    // ignored: "40px" gives 40, but "2rem" would give 2.
    return px > 0 ? px : fallback
  }
  return {
    project: read(PROPERTIES.project),
    group: read(PROPERTIES.group),
    leaf: read(PROPERTIES.leaf),
    separator: read(PROPERTIES.separator),
  }
}

export function useRowHeights(list: Readonly<Ref<HTMLElement | null>>): Readonly<Ref<ExplorerRowHeights>> {
  const heights = shallowRef(readHeights(document.documentElement))
  useResizeObserver(list, () => {
    const now = list.value && readHeights(list.value)
    // Equal heights keep the old object, so dependents aren't updated on every resize.
    if (now && JSON.stringify(now) !== JSON.stringify(heights.value)) heights.value = now
  })
  return heights
}
