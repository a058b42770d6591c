/*
 * Condenses review threads and unsent comments into one summary per diff line, held in a map of
 * files that each hold a map of lines. Threads are assigned to files by path, and their side and
 * line become the key that the list of thread stops later parses back. The open composer is laid
 * over finished summaries as a copy. Maps that didn't change keep their identity, so callers can
 * compare by reference and must not modify what they receive.
 */
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { ReviewLineComment, ReviewThread } from '@shared/pull-requests/reviews.ts'
import { type DiffFile, type DiffSide, fileChangeKey, type LineThreadSummary } from '../../git/diff-types.ts'
import { countLineBreaks, diffSideOrder, type ReviewAnchor, threadLineKey } from './review-anchors.ts'

type FileSummaries = Map<string, LineThreadSummary>
/**
 * The outer key comes from fileChangeKey, the inner one from threadLineKey, such as "new:10".
 */
export type LineThreadSummaries = ReadonlyMap<string, ReadonlyMap<string, LineThreadSummary>>

/**
 * Starting point for every line without a summary. It is shared, arrays included, so edits must
 * build new objects and lists instead of changing it.
 */
const EMPTY_SUMMARY: LineThreadSummary = {
  threadIds: [],
  authorLogins: [],
  commentCount: 0,
  hasPendingDraft: false,
  resolvedThreadCount: 0,
  bodyChars: 0,
  bodyBreaks: 0,
  draftCount: 0,
  hasComposer: false,
}

/** File keys by path. Renamed files are found by both paths. */
export function indexFileKeys(files: readonly DiffFile[]): ReadonlyMap<string, string> {
  const keys = new Map<string, string>()
  for (const file of files) {
    // If several files come from the same former path, the first one keeps it.
    if (file.previousPath && !keys.has(file.previousPath)) keys.set(file.previousPath, fileChangeKey(file))
  }
  // Runs second so that current paths win. If a.ts was renamed to b.ts and a new a.ts was added,
  // threads on a.ts belong to the new file.
  for (const file of files) keys.set(file.path, fileChangeKey(file))
  return keys
}

/** Summarizes threads and pending comments by file and line, for the diff's rows. */
export function buildLineThreadSummaries(
  files: readonly DiffFile[],
  threads: readonly ReviewThread[],
  pendingComments: readonly ReviewLineComment[],
): LineThreadSummaries {
  const keys = indexFileKeys(files)
  const summaries = new Map<string, FileSummaries>()
  // Merges an edit into the summary of one line and creates the file's map on first use. Places in
  // files outside the diff are ignored.
  function change(
    place: { path: string; side: string; line: number },
    edit: (summary: LineThreadSummary) => Partial<LineThreadSummary>,
  ): void {
    const fileKey = keys.get(place.path)
    if (fileKey === undefined) return
    let lines = summaries.get(fileKey)
    if (!lines) summaries.set(fileKey, (lines = new Map()))
    const key = threadLineKey(place.side, place.line)
    const summary = lines.get(key) ?? EMPTY_SUMMARY
    lines.set(key, { ...summary, ...edit(summary) })
  }

  for (const { id, path, side, line, outdated, isResolved, comments } of threads) {
    // threadRevealTarget refuses the same threads, so a thread that can be revealed on a line is
    // also summarized there, provided its file is found.
    if (outdated || typeof line !== 'number') continue
    // Several threads can share a line, so every value builds on the former summary. The set keeps
    // each login once, and comments without an author add none.
    change({ path, side, line }, summary => ({
      threadIds: [...summary.threadIds, id],
      commentCount: summary.commentCount + comments.length,
      resolvedThreadCount: summary.resolvedThreadCount + Number(isResolved === true),
      authorLogins: [
        ...new Set([...summary.authorLogins, ...comments.flatMap(({ authorLogin }) => authorLogin ?? [])]),
      ],
      bodyChars: comments.reduce((sum, { body }) => sum + body.length, summary.bodyChars),
      bodyBreaks: comments.reduce((sum, { body }) => sum + countLineBreaks(body), summary.bodyBreaks),
    }))
  }
  // Drafts raise the text size but neither commentCount nor threadIds, so a line with drafts alone
  // is no thread stop.
  for (const comment of pendingComments)
    change(comment, summary => ({
      hasPendingDraft: true,
      draftCount: summary.draftCount + 1,
      bodyChars: summary.bodyChars + comment.body.length,
      bodyBreaks: summary.bodyBreaks + countLineBreaks(comment.body),
    }))
  return summaries
}

/** Reuses the former maps of files without changes, so that their rows aren't built again. */
export function keepEqualSummaries(
  before: LineThreadSummaries | undefined,
  now: LineThreadSummaries,
): LineThreadSummaries {
  if (!before) return now
  const kept = new Map<string, ReadonlyMap<string, LineThreadSummary>>()
  // Comparing sizes catches removed files, which the loop over the new map never visits.
  let isSame = before.size === now.size
  for (const [key, lines] of now) {
    const old = before.get(key)
    // The text includes the order of the lines, so equal summaries inserted in another order count
    // as changed.
    const isEqual = !!old && JSON.stringify([...old]) === JSON.stringify([...lines])
    kept.set(key, isEqual ? old : lines)
    if (!isEqual) isSame = false
  }
  // The outer map is reused too if nothing changed, so a comparison by reference sees no update.
  return isSame ? before : kept
}

/**
 * Marks the line of the open composer. Without an anchor, or if its file isn't in the diff, the
 * given summaries are returned themselves.
 */
export function addComposerSummary(
  summaries: LineThreadSummaries,
  files: readonly DiffFile[],
  anchor: ReviewAnchor | null,
): LineThreadSummaries {
  const fileKey = anchor && indexFileKeys(files).get(anchor.path)
  return anchor && fileKey ? addComposerAt(summaries, fileKey, anchor) : summaries
}
/** Like `addComposerSummary`, but for a given entry of the diff, because several may show parts of the same file. */
export function addComposerAt(
  summaries: LineThreadSummaries,
  fileKey: string,
  anchor: ReviewAnchor,
): LineThreadSummaries {
  const key = threadLineKey(anchor.side, anchor.line)
  const lines = summaries.get(fileKey)
  const summary = { ...(lines?.get(key) ?? EMPTY_SUMMARY), hasComposer: true }
  // Copies only the outer map and this file's lines; other files keep their maps. A file without
  // summaries starts from an empty map.
  return new Map(summaries).set(fileKey, new Map(lines).set(key, summary))
}

/** A line with threads, at which the shortcuts for next and previous thread stop. */
export interface ThreadStop {
  fileKey: string
  side: DiffSide
  line: number
  threadIds: readonly ForgeItemId[]
}
/**
 * Follows the order of the given file keys and skips files without summaries. Within a file the
 * map is in order of insertion, hence the sort by line, with the old side first on equal lines.
 */
export function listThreadStops(fileKeys: readonly string[], summaries: LineThreadSummaries): ThreadStop[] {
  return fileKeys.flatMap(fileKey => {
    const stops: ThreadStop[] = []
    for (const [key, { threadIds }] of summaries.get(fileKey) ?? []) {
      // Must match the format that threadLineKey writes.
      const [, side, line] = /^(old|new):(\d+)$/.exec(key) ?? []
      if (threadIds.length && side)
        stops.push({ fileKey, side: side as DiffSide, line: Number(line), threadIds })
    }
    return stops.toSorted((a, b) => a.line - b.line || diffSideOrder(a.side) - diffSideOrder(b.side))
  })
}
