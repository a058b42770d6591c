import { computed, type ComputedRef, watch } from 'vue'
import type { DiffFile, DiffSide } from '@/model/git/diff-types.ts'
import { diffSideOf, type ReviewAnchor } from '@/model/pull-requests/review/review-anchors.ts'
import { formatAnchor } from '@/model/pull-requests/review/thread-texts.ts'
import { useDiffLineCommentClicks } from './useDiffLineCommentClicks.ts'
import type { PullRequestReviewInput } from './usePullRequestReviewInput.ts'

interface Viewer {
  lacksLine: (fileKey: string, side: DiffSide, line: number) => boolean
  unfoldLine: (fileKey: string, side: DiffSide, line: number) => void
}

/** Keeps the commented line visible while a comment is being written: a newer commit may fold or remove the line. */
export function useCommentPlace(source: {
  actions: Pick<PullRequestReviewInput, 'anchor' | 'anchorAtLine' | 'composerBody'>
  headSha: () => string | null
  files: () => readonly DiffFile[]
  /** Key of the file whose diff contains the line; null if the line is gone. */
  findFileKey: (anchor: ReviewAnchor) => string | null
  diffArea: () => HTMLElement | null
  viewer: () => Viewer | null | undefined
}): {
  /** Place of the commented line before a newer commit removed it. Null if the line still exists or the comment is empty. */
  lostLocation: ComputedRef<string | null>
} {
  const { actions, diffArea, files, findFileKey, headSha, viewer } = source
  const { anchor, composerBody } = actions
  const place = computed(() => {
    if (!anchor.value || !headSha()) return null
    const { line, path } = anchor.value
    const side = diffSideOf(anchor.value.side)
    const isDeleted = files().some(file => file.path === path && file.kind === 'deleted')
    const fileKey = side === 'new' && isDeleted ? null : findFileKey(anchor.value)
    return { fileKey, side, line, location: formatAnchor(anchor.value) }
  })
  const lostLocation = computed(() => {
    if (!place.value || !composerBody.value.trim()) return null
    const { fileKey, line, location, side } = place.value
    return !fileKey || viewer()?.lacksLine(fileKey, side, line) ? location : null
  })
  watch([headSha, place, viewer], ([, shown]) => {
    if (shown?.fileKey) viewer()?.unfoldLine(shown.fileKey, shown.side, shown.line)
  })
  useDiffLineCommentClicks({
    root: diffArea,
    anchorAtLine: click => actions.anchorAtLine(click, lostLocation.value !== null),
  })
  return { lostLocation }
}
