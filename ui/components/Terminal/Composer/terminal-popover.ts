import { useWindowSize } from '@vueuse/core'
import { computed, type ComputedRef, type CSSProperties } from 'vue'
import type { AutocompleteAnchor } from './useTerminalAutocomplete.ts'

const EDGE = 8
const WIDTH = 460
const HEIGHT = 360

/** Where something stands that opens at a cursor: within the window, also when that changes its size. */
export function useTerminalPopover(
  anchor: () => AutocompleteAnchor | null,
  tallest = HEIGHT,
): ComputedRef<CSSProperties | undefined> {
  const window = useWindowSize()
  return computed(() => {
    const at = anchor()
    if (!at) return undefined
    const width = Math.max(0, Math.min(WIDTH, window.width.value - 2 * EDGE))
    const left = Math.max(EDGE, Math.min(at.x, window.width.value - EDGE - width))
    const room = at.flipUp ? at.y - EDGE : window.height.value - at.y - EDGE
    return {
      left: `${left}px`,
      top: `${at.y}px`,
      width: `${width}px`,
      maxHeight: `${Math.max(0, Math.min(tallest, room))}px`,
      transform: at.flipUp ? 'translateY(-100%)' : undefined,
    }
  })
}
