import { pluralizeCount } from '@shared/count-text.ts'
import type { ReviewLineComment, ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import { hasUploadPlaceholder } from '../upload-placeholders.ts'

/** Under which the comments of a review in progress are kept among the unsent texts. */
export const REVIEW_COMMENTS = 'pull-request-review-comments'

/** A comment that waits for its review to be sent. */
export interface ReviewDraftComment extends ReviewLineComment {
  /** The commit whose diff it was written at; null when that wasn't known. */
  headSha: string | null
}
/** As panes kept them once: each may have shown one pull request after another. */
export interface StoredReviewDraft extends ReviewDraftComment {
  pullRequest?: string
}
export interface ViewedFileMarks {
  headSha: string
  paths: string[]
}
/** The same set each time. */
export const EMPTY_VIEWED_PATHS: ReadonlySet<string> = new Set()

/** Tells apart what was sent from what was written since. */
export const draftCommentKey = (draft: ReviewDraftComment): string => {
  const { path, side, line, startSide, startLine, body, headSha } = draft
  return JSON.stringify([path, side, line, startSide ?? null, startLine ?? null, body, headSha ?? null])
}
/** One comment waits at a line. */
export const isSameDraftLine = (a: ReviewLineComment, b: ReviewLineComment): boolean =>
  a.path === b.path && a.side === b.side && a.line === b.line
/** By their keys, where some of them stand now. One stays where it is as long as another waits at its new line. */
export function moveDrafts(
  drafts: readonly ReviewDraftComment[],
  moves: ReadonlyMap<string, ReviewDraftComment>,
): readonly ReviewDraftComment[] {
  const placed = drafts.map(draft => moves.get(draftCommentKey(draft)) ?? draft)
  const isMoved = (at: number) => placed[at] !== drafts[at]
  const blocked = drafts.filter(
    (_, at) =>
      isMoved(at) &&
      placed.some((other, i) => i !== at && !isMoved(i) && isSameDraftLine(other, placed[at]!)),
  )
  if (!blocked.length) return placed
  const keys = new Set(blocked.map(draftCommentKey))
  return moveDrafts(drafts, new Map([...moves].filter(([key]) => !keys.has(key))))
}
export const draftLocation = ({ path, line }: Pick<ReviewLineComment, 'path' | 'line'>): string =>
  `${path}:${line}`

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && !!value
const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

export function sanitizeReviewDrafts(stored: unknown): StoredReviewDraft[] {
  if (!Array.isArray(stored)) return []
  return stored.filter(
    (draft): draft is StoredReviewDraft =>
      isRecord(draft) &&
      isText(draft.path) &&
      isText(draft.body) &&
      draft.body.trim() !== '' &&
      Number.isFinite(draft.line) &&
      (draft.side === 'LEFT' || draft.side === 'RIGHT'),
  )
}
export function parseViewedFiles(stored: unknown): ViewedFileMarks | null {
  if (!isRecord(stored) || !isText(stored.headSha) || !Array.isArray(stored.paths)) return null
  return { headSha: stored.headSha, paths: stored.paths.filter(isText) }
}

/** Two reviews that say the same have the same. */
export const reviewSubmissionFingerprint = (
  event: ReviewVerdict,
  body: string,
  drafts: readonly ReviewLineComment[],
): string =>
  [
    event,
    body.trim(),
    drafts.map(({ path, side, line, body: text }) => `${path}:${side}:${line}:${text}`).join('\0'),
  ].join('\0')

export interface ReviewSubmissionState {
  /** The diff's commit is known. */
  ready: boolean
  submitting: boolean
  body: string
  pendingCount: number
}
export function canSubmitReview(event: ReviewVerdict, state: ReviewSubmissionState): boolean {
  const { ready, submitting, body, pendingCount } = state
  if (!ready || submitting || hasUploadPlaceholder(body)) return false
  return event !== 'comment' || body.trim() !== '' || pendingCount > 0
}

export const KEEP_LINES_LABEL = 'Use these lines anyway'
export const staleDraftsMessage = (drafts: readonly ReviewLineComment[]): string =>
  'The diff was refetched since these comments were written, so their line numbers may point at different code now: ' +
  `${drafts.map(draftLocation).join(', ')}. Discard them, or use "${KEEP_LINES_LABEL}" to keep them as written.`

export const countPendingComments = (count: number): string => pluralizeCount(count, 'pending comment')
/** What went with a review that was thrown away. */
export const discardedReviewDescription = (draftCount: number, summary: string): string =>
  [draftCount ? countPendingComments(draftCount) : '', summary.trim() && 'the summary']
    .filter(Boolean)
    .join(' and ')
