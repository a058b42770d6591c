import { useEventListener } from '@vueuse/core'
import { DIFF_LINE_COMMENT_SELECTOR } from '@/model/pull-requests/review/review-anchors.ts'
import type { PullRequestReviewInput } from './usePullRequestReviewInput.ts'

/** Begins a comment where the button of a line is pressed; with Shift it takes the lines up to there. */
export function useDiffLineCommentClicks(source: {
  root: () => HTMLElement | null
  anchorAtLine: PullRequestReviewInput['anchorAtLine']
}): void {
  useEventListener(source.root, 'click', event => {
    const button = event.target instanceof Element && event.target.closest(DIFF_LINE_COMMENT_SELECTOR)
    const place = button ? button.closest<HTMLElement>('[data-context-line]')?.dataset : null
    const { contextPath: path, contextLineSide: side } = place ?? {}
    const line = Number.parseInt(place?.contextLine ?? '', 10)
    if (!path || !Number.isInteger(line) || (side !== 'old' && side !== 'new')) return
    source.anchorAtLine({ path, side, line, extend: event.shiftKey })
  })
}
