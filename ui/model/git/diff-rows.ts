/*
 * Builds the part of the list that belongs to one file: a header, then its content, then a gap.
 * buildFileSection chooses the content: nothing when collapsed, a status, a placeholder until the
 * texts are there, or the lines. For lines, buildBody turns them into items, folds the unchanged
 * stretches, cuts the result to the visible ranges if there are any, and makes rows with thread
 * rows in between. Line rows get the height of one unwrapped line here.
 */
import type { DiffLine } from '@shared/line-diff.ts'
import {
  buildFoldedDiffRows,
  collapseUnchangedLines,
  type DiffRow,
  expandedTextColumns,
} from './diff-lines.ts'
import { countThreads, type FileThreads, summarizeCommentThreadRow } from './diff-thread-rows.ts'
import {
  CONTEXT_LINES,
  type DiffFile,
  type DiffFileEntry,
  type DiffFileLoadState,
  type DiffFileStatus,
  type DiffLineView,
  type DiffSplitPair,
  type DiffViewMode,
  type DiffVirtualRow,
  type DiffVisibleRange,
  FOLD_HEIGHT,
  GAP_HEIGHT,
  HEADER_HEIGHT,
  type HiddenRange,
  LINE_HEIGHT,
  type LineRange,
  MAX_SHOWN_CHANGES,
  MIN_FOLDED_LINES,
  type SplitRow,
  type UnifiedRow,
} from './diff-types.ts'

const MAX_PLACEHOLDER_LINES = 400
/** Browsers cut what is higher than some 33 million pixels. */
const MAX_LIST_HEIGHT = 30_000_000

export interface DiffSectionInput {
  entry: DiffFileEntry
  state: DiffFileLoadState | undefined
  viewMode: DiffViewMode
  collapsed: boolean
  forcedLarge: boolean
  /**
   * Opening a deleted file also lifts the limit on large diffs and shows the file beyond its
   * visible ranges.
   */
  shownDeleted: boolean
  /** Without the file's key. */
  expandedFoldIds: ReadonlySet<string>
  threads: FileThreads | undefined
  /** Files in the list. */
  fileCount: number
  linesOf: (file: DiffFile) => readonly DiffLine[]
}
export interface DiffSection {
  rows: readonly DiffVirtualRow[]
  maxLineNumber: number
  /** The width of its longest line. */
  maxColumns: number
}

const STATUS_LABELS: Record<DiffFileStatus, string> = {
  binary: 'Binary file',
  rename: 'Renamed without content changes',
  deleted: 'Deleted',
  error: 'Failed to load diff',
  large: 'Large diff hidden',
  unavailable: 'No text diff available',
}
export const isPureRename = (file: DiffFile): boolean =>
  file.kind === 'renamed' && !file.additions && !file.deletions

/**
 * The first match wins, so a renamed binary file counts as binary, and a deleted one that wasn't
 * opened stays at that even if loading failed. Null means that lines or a placeholder follow.
 */
function statusOf({ entry, state, forcedLarge, shownDeleted }: DiffSectionInput): DiffFileStatus | null {
  const file = state?.file ?? entry.file
  const isDeleted = file.kind === 'deleted'
  if (file.binary) return 'binary'
  if (isPureRename(file)) return 'rename'
  if (isDeleted && !shownDeleted) return 'deleted'
  if (state?.status === 'error') return 'error'
  if (!forcedLarge && !(isDeleted && shownDeleted) && file.additions + file.deletions > MAX_SHOWN_CHANGES)
    return 'large'
  // An empty text counts as text; only null or undefined after loading means that there is none to
  // show.
  const text = isDeleted ? file.oldText : file.newText
  return state?.status === 'ready' && (text ?? null) === null ? 'unavailable' : null
}

/** Puts removed lines beside those that were added in their place. */
export function pairSplitDiffRows(lines: readonly DiffLine[]): DiffSplitPair[] {
  const pairs: DiffSplitPair[] = []
  for (let i = 0; i < lines.length;) {
    const line = lines[i]!
    if (line.kind === 'context') {
      pairs.push({ kind: 'context', left: line, right: line })
      i++
      continue
    }
    const start = i
    while (lines[i]?.kind === 'removed') i++
    const removed = i - start
    while (lines[i]?.kind === 'added') i++
    const added = i - start - removed
    // Two removed and three added lines give three pairs, the last with nothing on the left.
    for (let n = 0; n < Math.max(removed, added); n++) {
      const left = n < removed ? lines[start + n]! : null
      const right = n < added ? lines[start + removed + n]! : null
      // A pair with both sides counts as removed, so the kind tells changed from unchanged, but
      // not whether something was added.
      pairs.push({ kind: left ? 'removed' : 'added', left, right })
    }
  }
  return pairs
}

const isWithin = (range: LineRange | undefined, line: number | null | undefined) =>
  !!range && !!line && line >= range.start && line < range.start + range.count

/** Leaves only the changes that lie in the given ranges, with what stands around and between them. */
function keepRanges(
  rows: readonly DiffRow<DiffSplitPair>[],
  items: readonly DiffSplitPair[],
  ranges: readonly DiffVisibleRange[],
): DiffRow<DiffSplitPair>[] {
  const isInRange = ({ left, right }: DiffSplitPair) =>
    ranges.some(
      ({ oldRange, newRange }) => isWithin(oldRange, left?.oldNumber) || isWithin(newRange, right?.newNumber),
    )
  const windows: { first: number; last: number }[] = []
  // Each change in range takes up to three context lines on either side, but stops at the next
  // changed line. Single changes at 10 and 15 give 7–13 and 12–18, which merge into 7–18.
  items.forEach((item, i) => {
    if (item.kind === 'context' || !isInRange(item)) return
    let [first, last] = [i, i]
    while (i - first < CONTEXT_LINES && items[first - 1]?.kind === 'context') first--
    while (last - i < CONTEXT_LINES && items[last + 1]?.kind === 'context') last++
    const previous = windows.at(-1)
    if (previous && first <= previous.last + 1) previous.last = Math.max(previous.last, last)
    else windows.push({ first, last })
  })
  if (!windows.length) return []
  // Between the start of the first window and the end of the last, context stays and changes out
  // of range drop out. A fold stays only if it lies wholly between two windows, so those before
  // the first and after the last vanish.
  const [start, end] = [windows[0]!.first, windows.at(-1)!.last]
  return rows.filter(row => {
    if (row.type === 'line')
      return (
        row.lineIndex >= start && row.lineIndex <= end && (row.line.kind === 'context' || isInRange(row.line))
      )
    return windows.some(({ last }, i) => {
      const next = windows[i + 1]
      return next && row.startIndex > last && row.endIndex < next.first
    })
  })
}

function hiddenRange(numbers: readonly (number | null | undefined)[]): HiddenRange | null {
  // Takes the first and last number that exist, so they must come in growing order: null, 12, 13
  // gives 12 to 13.
  let range: HiddenRange | null = null
  for (const number of numbers) {
    if (!number) continue
    range ??= { start: number, end: number }
    range.end = number
  }
  return range
}

function buildBody(input: DiffSectionInput, file: DiffFile): DiffSection {
  const { entry, viewMode, expandedFoldIds, threads, shownDeleted } = input
  const lines = input.linesOf(file)
  const near = collapseUnchangedLines(lines, CONTEXT_LINES)
  // Holds the line objects themselves, so view must get the same ones and not copies. It is built
  // from single lines, not pairs, which keeps it equal in both view modes.
  const commentable = new Set(lines.filter((_, i) => near[i]))
  const items: DiffSplitPair[] =
    viewMode === 'split'
      ? pairSplitDiffRows(lines)
      : lines.map(line => ({ kind: line.kind, left: line, right: line }))
  const folded = buildFoldedDiffRows(items, {
    contextLines: CONTEXT_LINES,
    minCollapsedLines: MIN_FOLDED_LINES,
    expandedFoldIds,
  })
  // An empty list of ranges isn't the same as none: it leaves no lines at all.
  const isWhole = !entry.visibleRanges || (file.kind === 'deleted' && shownDeleted)
  const shown = isWhole ? folded : keepRanges(folded, items, entry.visibleRanges!)

  const { key: fileKey } = entry
  const { path } = file
  // Grows as view runs, so it covers only lines that have rows and must be read after the loop.
  // The largest line number comes from all lines and doesn't change when a fold opens.
  let maxColumns = 0
  const view = (line: DiffLine): DiffLineView => {
    const columns = expandedTextColumns(line.text)
    if (columns > maxColumns) maxColumns = columns
    return { line, columns, commentable: commentable.has(line) }
  }
  const rows: DiffVirtualRow[] = []
  for (const row of shown) {
    if (row.type === 'fold') {
      const hidden = items.slice(row.startIndex, row.endIndex + 1)
      // expandedFoldIds holds row.id alone; the key in front keeps folds of different files apart.
      const foldId = `${fileKey}::${row.id}`
      rows.push({
        kind: 'fold',
        rowId: `fold:${foldId}`,
        fileKey,
        size: FOLD_HEIGHT,
        foldId,
        lineCount: row.lineCount,
        expanded: row.expanded,
        hiddenThreadCount: countThreads(hidden, threads),
        hiddenOldRange: hiddenRange(hidden.map(({ left }) => left?.oldNumber)),
        hiddenNewRange: hiddenRange(hidden.map(({ right }) => right?.newNumber)),
      })
      continue
    }
    const { left, right } = row.line
    const line: UnifiedRow | SplitRow =
      viewMode === 'split'
        ? {
            kind: 'split',
            rowId: `${fileKey}::s${row.lineIndex}`,
            fileKey,
            size: LINE_HEIGHT,
            path,
            left: left && view(left),
            right: right && view(right),
          }
        : {
            kind: 'unified',
            rowId: `${fileKey}::l${row.lineIndex}`,
            fileKey,
            size: LINE_HEIGHT,
            path,
            ...view(left!),
          }
    rows.push(line)
    // A thread row directly follows its line, closed and at fold height; sizeThread works out both
    // values.
    const thread = threads?.size ? summarizeCommentThreadRow(line, file, threads) : null
    if (thread) rows.push(thread)
  }
  // Numbers only grow, so the largest stand at the end.
  const largest = (side: 'oldNumber' | 'newNumber') => lines.findLast(line => line[side])?.[side] ?? 0
  return { rows, maxColumns, maxLineNumber: Math.max(largest('oldNumber'), largest('newNumber')) }
}

/** All rows of one file. */
export function buildFileSection(input: DiffSectionInput): DiffSection {
  const { entry, state, collapsed, fileCount } = input
  const file = state?.file ?? entry.file
  const fileKey = entry.key
  const header: DiffVirtualRow = {
    kind: 'fileHeader',
    rowId: `${fileKey}::header`,
    fileKey,
    size: HEADER_HEIGHT,
    file,
    collapsed,
    loading: state?.status === 'loading' || !!state?.refreshing,
    ...(entry.accentColor && { accentColor: entry.accentColor }),
  }
  const gap: DiffVirtualRow = { kind: 'gap', rowId: `${fileKey}::gap`, fileKey, size: GAP_HEIGHT }
  const around = (...rows: DiffVirtualRow[]): DiffSection => ({
    rows: [header, ...rows, gap],
    maxLineNumber: 0,
    maxColumns: 0,
  })
  if (collapsed) return around()
  // Comes before the check for loaded texts, so a binary or hidden file gets no placeholder.
  const status = statusOf(input)
  if (status)
    return around({
      kind: 'status',
      rowId: `${fileKey}::status`,
      fileKey,
      size: 32,
      status,
      label: STATUS_LABELS[status],
    })
  if (state?.status !== 'ready') {
    // The pixel limit is shared among the files: with 5,000 of them, 30,000,000 / 5,000 / 20
    // leaves 300 lines each, less than the usual cap of 400.
    const most = Math.min(MAX_PLACEHOLDER_LINES, Math.floor(MAX_LIST_HEIGHT / fileCount / LINE_HEIGHT))
    const lines = Math.min(most, file.additions + file.deletions + 2)
    return around({
      kind: 'placeholder',
      rowId: `${fileKey}::placeholder`,
      fileKey,
      size: LINE_HEIGHT * Math.max(1, lines),
    })
  }
  const body = buildBody(input, file)
  return { ...body, rows: [header, ...body.rows, gap] }
}
