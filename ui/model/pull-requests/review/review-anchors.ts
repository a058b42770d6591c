import type { PullRequestDiff, ReviewSide, ReviewThread } from '@shared/pull-requests/reviews.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { DiffFileEntry, DiffSide } from '../../git/diff-types.ts'

/** The lines that a new comment refers to. */
export interface ReviewAnchor {
  path: string
  side: ReviewSide
  line: number
  /** Absent for a single line. */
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

/** Shared empty lists: a new one each time would trigger watchers. */
export const EMPTY_THREADS: readonly ReviewThread[] = []
export const EMPTY_FILES: PullRequestDiff['files'] = []
/** The button in a diff line that opens the comment composer. */
export const DIFF_LINE_COMMENT_SELECTOR = '[data-test="diff-line-comment"]'

/** Whether a comment is on the old side of a diff. Forges write the side in upper or lower case. */
export const isOldSide = (side: string): boolean => side.toUpperCase() === 'LEFT'
export const diffSideOf = (side: string): DiffSide => (isOldSide(side) ? 'old' : 'new')
export const threadLineKey = (side: string, line: number): string => `${diffSideOf(side)}:${line}`
export const countLineBreaks = (text: string): number => text.split('\n').length - 1
export const diffSideOrder = (side: DiffSide): 0 | 1 => (side === 'old' ? 0 : 1)

/** Finds the diff entry of a thread's file. The thread may still have the path from before a rename. */
export const findThreadFileKey = (entries: Entries, { path }: Pick<ReviewThread, 'path'>): string | null =>
  entries.find(({ file }) => file.path === path || file.previousPath === path)?.key ?? null

export function threadRevealTarget(entries: Entries, thread: ReviewThread): ThreadRevealTarget | null {
  if (thread.outdated || thread.line === null || thread.line === undefined) return null
  const fileKey = findThreadFileKey(entries, thread)
  if (fileKey === null) return null
  return { fileKey, side: diffSideOf(thread.side), line: thread.line, threadIds: [thread.id] }
}

/** Whether both lists contain the same keys in a different order. */
export function isReorderOnly(now: readonly string[], before: readonly string[]): boolean {
  if (now.length !== before.length || now.every((key, index) => key === before[index])) return false
  const known = new Set(before)
  return now.every(key => known.has(key))
}

/** The anchor after a click on a line. With Shift, the range extends to that line. */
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
