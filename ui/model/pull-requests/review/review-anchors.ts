import type { PullRequestDiff, ReviewSide, ReviewThread } from '@shared/pull-requests/reviews.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { DiffFileEntry, DiffSide } from '../../git/diff-types.ts'

/** Where a new comment is to stand. */
export interface ReviewAnchor {
  path: string
  side: ReviewSide
  /** The last line. */
  line: number
  /** Only when there are several. */
  startLine?: number
  startSide?: ReviewSide
}
export interface ThreadRevealTarget {
  fileKey: string
  side: DiffSide
  line: number
  threadIds: readonly ForgeItemId[]
}
type Entries = readonly Pick<DiffFileEntry, 'key' | 'file'>[]

/** The same lists each time, while nothing is there. */
export const EMPTY_THREADS: readonly ReviewThread[] = []
export const EMPTY_FILES: PullRequestDiff['files'] = []
/** The button with which a comment at a line begins. */
export const DIFF_LINE_COMMENT_SELECTOR = '[data-test="diff-line-comment"]'

/** Forges don't agree on how they write a side. */
export const isOldSide = (side: string): boolean => side.toUpperCase() === 'LEFT'
export const diffSideOf = (side: string): DiffSide => (isOldSide(side) ? 'old' : 'new')
export const threadLineKey = (side: string, line: number): string => `${diffSideOf(side)}:${line}`
export const countLineBreaks = (text: string): number => text.split('\n').length - 1
export const diffSideOrder = (side: DiffSide): 0 | 1 => (side === 'old' ? 0 : 1)

/** A thread may still name a file as it was called before. */
export const findThreadFileKey = (entries: Entries, { path }: Pick<ReviewThread, 'path'>): string | null =>
  entries.find(({ file }) => file.path === path || file.previousPath === path)?.key ?? null

export function threadRevealTarget(entries: Entries, thread: ReviewThread): ThreadRevealTarget | null {
  if (thread.outdated || thread.line === null || thread.line === undefined) return null
  const fileKey = findThreadFileKey(entries, thread)
  if (fileKey === null) return null
  return { fileKey, side: diffSideOf(thread.side), line: thread.line, threadIds: [thread.id] }
}

/** The same in another order. */
export function isReorderOnly(now: readonly string[], before: readonly string[]): boolean {
  if (now.length !== before.length || now.every((key, index) => key === before[index])) return false
  const known = new Set(before)
  return now.every(key => known.has(key))
}

/** A click with Shift takes the lines up to there. */
export function extendReviewAnchor(
  current: ReviewAnchor | null,
  click: { path: string; side: DiffSide; line: number; extend: boolean },
): ReviewAnchor {
  const { path, line } = click
  const side = click.side === 'old' ? 'LEFT' : 'RIGHT'
  const isSamePlace = click.extend && current?.path === path && current.side === side
  const lines = isSamePlace ? [current.startLine ?? current.line, current.line, line] : [line]
  return anchorAtLines(path, side, Math.min(...lines), Math.max(...lines))
}
export const anchorAtLines = (path: string, side: ReviewSide, first: number, last: number): ReviewAnchor => ({
  path,
  side,
  line: last,
  ...(first < last && { startLine: first, startSide: side }),
})
