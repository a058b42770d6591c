import { useEventListener } from '@vueuse/core'
import { DIFF_LINE_COMMENT_SELECTOR } from '@/model/pull-requests/review/review-anchors.ts'
import type { PullRequestReviewInput } from './usePullRequestReviewInput.ts'

/** The button of the next line up or down; beside each other, those of two sides are different lines. */
function findNeighbour(root: Element, button: Element, step: 1 | -1): HTMLElement | undefined {
  const { left } = button.getBoundingClientRect()
  const column = [...root.querySelectorAll<HTMLElement>(DIFF_LINE_COMMENT_SELECTOR)].filter(
    other => Math.abs(other.getBoundingClientRect().left - left) < 2,
  )
  return column[column.indexOf(button as HTMLElement) + step]
}

/** Begins a comment where the button of a line is pressed; with Shift it takes the lines up to there. */
export function useDiffLineCommentClicks(source: {
  root: () => HTMLElement | null
  anchorAtLine: PullRequestReviewInput['anchorAtLine']
}): void {
  // Tab goes from change to change. The arrows reach every line, also those that didn't change.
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
