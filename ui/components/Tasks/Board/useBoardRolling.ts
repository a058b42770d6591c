import { watch } from 'vue'
import { currentTaskDrag } from './task-drag.ts'

const EDGE = 48
/** Delay before scrolling starts, so that a card can be dropped near the edge. */
const PATIENCE_MS = 250
const PIXELS_PER_MS = 0.9

/**
 * Scrolls the board sideways while a card is dragged near its edge. The browser's own scrolling would move the column under the
 * pointer instead, and continue after a cancelled drag.
 */
export function useBoardRolling(board: () => HTMLElement | null): { follow: (event: DragEvent) => void } {
  let pointer = 0
  let since = 0
  let frame = 0
  function reach(element: HTMLElement): number {
    const { left, right } = element.getBoundingClientRect()
    const into = Math.max(0, pointer - right + EDGE) + Math.min(0, pointer - left - EDGE)
    return Math.max(-1, Math.min(1, into / EDGE))
  }
  function stop(): void {
    cancelAnimationFrame(frame)
    frame = 0
  }
  function roll(before: number): void {
    frame = requestAnimationFrame(now => {
      const element = board()
      const by = element ? reach(element) : 0
      if (!by) return stop()
      if (now - since > PATIENCE_MS) element!.scrollLeft += by * PIXELS_PER_MS * (now - before)
      roll(now)
    })
  }
  watch(currentTaskDrag, drag => drag ?? stop())
  return {
    follow({ clientX, currentTarget, relatedTarget, type }) {
      const hasLeft =
        type === 'dragleave' && !(currentTarget as Element).contains(relatedTarget as Node | null)
      if (hasLeft || !currentTaskDrag()) return stop()
      pointer = clientX
      if (frame) return
      since = performance.now()
      roll(since)
    },
  }
}
