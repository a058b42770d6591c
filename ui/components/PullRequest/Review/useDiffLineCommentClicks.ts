import { useEventListener } from '@vueuse/core'
import { DIFF_LINE_COMMENT_SELECTOR } from '@/model/pull-requests/review/review-anchors.ts'
import type { PullRequestReviewInput } from './usePullRequestReviewInput.ts'

/** Finds the comment button of the next or previous line. In the split view, it stays on the same side. */
function findNeighbour(root: Element, button: Element, step: 1 | -1): HTMLElement | undefined {
  const { left } = button.getBoundingClientRect()
  const column = [...root.querySelectorAll<HTMLElement>(DIFF_LINE_COMMENT_SELECTOR)].filter(
    other => Math.abs(other.getBoundingClientRect().left - left) < 2,
  )
  return column[column.indexOf(button as HTMLElement) + step]
}

/** A click on a line's button starts a comment there; Shift+click extends the range to that line. */
export function useDiffLineCommentClicks(source: {
  root: () => HTMLElement | null
  anchorAtLine: PullRequestReviewInput['anchorAtLine']
}): void {
  // Tab reaches the buttons of changed lines only, and the arrow keys those of all lines.
  useEventListener(source.root, 'keydown', event => {
    const step = ({ ArrowDown: 1, ArrowUp: -1 } as const)[event.key]
    const button = event.target instanceof Element && event.target.closest(DIFF_LINE_COMMENT_SELECTOR)
    if (!step || !button || event.altKey || event.ctrlKey || event.metaKey) return
    event.preventDefault()
    findNeighbour(source.root()!, button, step)?.focus()
  })
  useEventListener(source.root, 'click', event => {
    const button = event.target instanceof Element && event.target.closest(DIFF_LINE_COMMENT_SELECTOR)
    const place = button ? button.closest<HTMLElement>('[data-context-line]')?.dataset : null
    const { contextPath: path, contextLineSide: side } = place ?? {}
    const line = Number.parseInt(place?.contextLine ?? '', 10)
    if (!path || !Number.isInteger(line) || (side !== 'old' && side !== 'new')) return
    source.anchorAtLine({ path, side, line, extend: event.shiftKey })
  })
}
