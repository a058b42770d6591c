/*
 * Merges the comment threads on the old and new line of one diff row into a single collapsed row
 * with their totals, or gives null when neither line has any.
 */
import type { DiffSide, CommentThreadRow, DiffFile, LineThreadSummary } from '../diff-types.ts'
import { FOLD_HEIGHT } from '../diff-types.ts'

/**
 * Keyed by side and line number, such as `old:12` or `new:14`.
 */
export type FileThreads = ReadonlyMap<string, LineThreadSummary>

export function summarizeCommentThreadRow(
  place: { rowId: string; fileKey: string; oldNumber: number; newNumber: number },
  file: DiffFile,
  threads: FileThreads,
): CommentThreadRow | null {
  const anchors: { side: DiffSide; line: number }[] = [
    { side: 'old', line: place.oldNumber },
    { side: 'new', line: place.newNumber },
  ]
  // Filtering keeps the old side before the new, and `threadIds` and `authorLogins` follow that
  // order.
  const lines = anchors.filter(({ side, line }) => threads.has(`${side}:${line}`))
  if (!lines.length) return null
  const found = lines.map(({ side, line }) => threads.get(`${side}:${line}`)!)
  // Adds one count over the sides found: 2 comments on the old line and 3 on the new give 5.
  // Logins go through a set instead, so an author on both sides appears once.
  const sum = (key: 'commentCount' | 'resolvedThreadCount' | 'bodyChars' | 'bodyBreaks' | 'draftCount') =>
    found.reduce((total, summary) => total + summary[key], 0)
  return {
    kind: 'commentThread',
    rowId: `comment:${place.rowId}`,
    fileKey: place.fileKey,
    size: FOLD_HEIGHT,
    expanded: false,
    path: file.path,
    previousPath: file.previousPath,
    lines,
    threadIds: found.flatMap(({ threadIds }) => threadIds),
    authorLogins: [...new Set(found.flatMap(({ authorLogins }) => authorLogins))],
    commentCount: sum('commentCount'),
    resolvedThreadCount: sum('resolvedThreadCount'),
    bodyChars: sum('bodyChars'),
    bodyBreaks: sum('bodyBreaks'),
    draftCount: sum('draftCount'),
    hasPendingDraft: found.some(({ hasPendingDraft }) => hasPendingDraft),
    hasComposer: found.some(({ hasComposer }) => hasComposer),
  }
}
