import { useWindowSize } from '@vueuse/core'
import { computed, type ComputedRef, type CSSProperties } from 'vue'
import { visibleViewportBox } from '@/components/Common/visible-viewport.ts'
import type { AutocompleteAnchor } from './useTerminalAutocomplete.ts'

const EDGE = 8
const WIDTH = 460
const HEIGHT = 360

/** Position of a popover beside the cursor. The popover stays visible when an on-screen keyboard makes the window smaller. */
export function useTerminalPopover(
  anchor: () => AutocompleteAnchor | null,
  tallest = HEIGHT,
): ComputedRef<CSSProperties | undefined> {
  const size = useWindowSize({ type: 'visual' })
  return computed(() => {
    const at = anchor()
    if (!at || !size.width.value || !size.height.value) return undefined
    const seen = visibleViewportBox()
    const width = Math.max(0, Math.min(WIDTH, seen.width - 2 * EDGE))
    const left = Math.max(seen.left + EDGE, Math.min(at.x, seen.left + seen.width - EDGE - width))
    const room = at.flipUp ? at.y - seen.top - EDGE : seen.bottom - at.y - EDGE
    return {
      left: `${left}px`,
      top: `${at.y}px`,
      width: `${width}px`,
      maxHeight: `${Math.max(0, Math.min(tallest, room))}px`,
      transform: at.flipUp ? 'translateY(-100%)' : undefined,
    }
  })
}
