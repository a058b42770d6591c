import type { DiffLine } from '@shared/line-diff.ts'
import {
  type CommentThreadRow,
  type DiffFile,
  type DiffSide,
  FOLD_HEIGHT,
  type LineThreadSummary,
  type SplitRow,
  type UnifiedRow,
} from './diff-types.ts'

export type FileThreads = ReadonlyMap<string, LineThreadSummary>

/** The numbers under which threads can stand at a row. */
function anchorsOf(row: UnifiedRow | SplitRow): { side: DiffSide; line: number }[] {
  // An unchanged line gives two anchors, a removed one only the old and an added one only the new.
  const [left, right] = row.kind === 'unified' ? [row.line, row.line] : [row.left?.line, row.right?.line]
  const anchor = (side: DiffSide, line: number | null | undefined) => (line ? [{ side, line }] : [])
  return [...anchor('old', left?.oldNumber), ...anchor('new', right?.newNumber)]
}

/** The row under a line at which there are review threads; null where there are none. */
export function summarizeCommentThreadRow(
  row: UnifiedRow | SplitRow,
  file: DiffFile,
  threads: FileThreads,
): CommentThreadRow | null {
  const lines = anchorsOf(row).filter(({ side, line }) => threads.has(`${side}:${line}`))
  if (!lines.length) return null
  const found = lines.map(({ side, line }) => threads.get(`${side}:${line}`)!)
  const sum = (key: 'commentCount' | 'resolvedThreadCount' | 'bodyChars' | 'bodyBreaks' | 'draftCount') =>
    found.reduce((total, summary) => total + summary[key], 0)
  // Threads on both sides share one row: 2 comments at old:12 and 3 at new:12 give a count of 5.
  // An author found on both sides is listed once.
  return {
    kind: 'commentThread',
    rowId: `comment:${row.rowId}`,
    fileKey: row.fileKey,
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

export function countThreads(
  lines: readonly { left: DiffLine | null; right: DiffLine | null }[],
  threads: FileThreads | undefined,
): number {
  if (!threads?.size) return 0
  // Counts threads, not comments: one at the old number and two at the new make 3.
  const count = (side: DiffSide, line: number | null | undefined) =>
    threads.get(`${side}:${line}`)?.threadIds.length ?? 0
  return lines.reduce(
    (total, { left, right }) => total + count('old', left?.oldNumber) + count('new', right?.newNumber),
    0,
  )
}
