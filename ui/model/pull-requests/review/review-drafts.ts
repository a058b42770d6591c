import { pluralizeCount } from '@shared/count-text.ts'
import type { ReviewLineComment, ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import { hasUploadPlaceholder } from '../upload-placeholders.ts'

export const REVIEW_COMMENTS = 'pull-request-review-comments'

/** A comment that is sent together with its review. */
export interface ReviewDraftComment extends ReviewLineComment {
  /** Head commit of the diff in which the comment was written; null when unknown. */
  headSha: string | null
  /** Set if newer commits have changed the commented lines. The comment is there still, but waits until the person confirms it. */
  isOvertaken?: true
}
/** Older versions stored drafts by pane, which could show several pull requests in turn. */
export interface StoredReviewDraft extends ReviewDraftComment {
  pullRequest?: string
}
export interface ViewedFileMarks {
  headSha: string
  paths: string[]
}
/** A shared empty set, so that watchers don't trigger. */
export const EMPTY_VIEWED_PATHS: ReadonlySet<string> = new Set()

/** Identifies a draft by its content, so that edits made while a review was being sent are kept. */
export const draftCommentKey = (draft: ReviewDraftComment): string => {
  const { path, side, line, startSide, startLine, body, headSha } = draft
  return JSON.stringify([path, side, line, startSide ?? null, startLine ?? null, body, headSha ?? null])
}
/** Whether two comments are on the same line. The person writes at most one there. */
export const isSameDraftLine = (a: ReviewLineComment, b: ReviewLineComment): boolean =>
  a.path === b.path && a.side === b.side && a.line === b.line
/** Whether both are the same comment. Newer commits may have moved several comments to one line. */
export const isSameDraft = (a: ReviewLineComment, b: ReviewLineComment): boolean =>
  isSameDraftLine(a, b) && a.body === b.body
/** Replaces drafts by their moved versions, given by draft key. A draft isn't moved to a line that another one occupies. */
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

/** A comment as a part of the review's summary, where it names its file. */
export function asSummary({ body, path }: Pick<ReviewLineComment, 'path' | 'body'>): string {
  // Backticks in a file's name would end the code, and the rest would become markup.
  const name = path.includes('`') ? `\`\`\` ${path} \`\`\`` : `\`${path}\``
  return `${name}: ${body}`
}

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

export interface ReviewSubmissionState {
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
export const discardedReviewDescription = (draftCount: number, summary: string): string =>
  [draftCount ? countPendingComments(draftCount) : '', summary.trim() && 'the summary']
    .filter(Boolean)
    .join(' and ')
