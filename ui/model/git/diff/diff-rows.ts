/*
 * Turns one file of a diff into a `DiffSection`, the block of rows between its header and the gap
 * below. A collapsed file has just those two rows; a file with a status or one still to be loaded
 * gets a single row in between. For a loaded text, the lines are named, arranged for the layout,
 * folded and filtered, and then walked once to put folds and comment threads in their places.
 * Names come from the former version where there is one, which lets open folds and row ids outlast
 * a reload.
 */
import { listUnifiedItems, nameRow, newNumberOf, oldNumberOf, pairSplitDiffRows } from './diff-items.ts'
import type { DiffLineTable } from './diff-line-table.ts'
import { findFolds, markNearby } from './diff-lines.ts'
import { DiffSection } from './diff-section.ts'
import { type NamedLines, nameLines } from './named-lines.ts'
import { type FileThreads, summarizeCommentThreadRow } from './diff-thread-rows.ts'
import {
  CONTEXT_LINES,
  type DiffFile,
  type DiffFileEntry,
  type DiffFileLoadState,
  type DiffFileStatus,
  type DiffViewMode,
  type DiffVirtualRow,
  FOLD_HEIGHT,
  GAP_HEIGHT,
  HEADER_HEIGHT,
  type HiddenRange,
  LINE_HEIGHT,
  MAX_SHOWN_CHANGES,
  MIN_FOLDED_LINES,
} from '../diff-types.ts'
import { filterRanges } from './diff-visible-ranges.ts'

const MAX_PLACEHOLDER_LINES = 400
/** Browsers clip elements that are higher than some 33 million pixels. */
const MAX_LIST_HEIGHT = 30_000_000

export interface DiffSectionInput {
  entry: DiffFileEntry
  state: DiffFileLoadState | undefined
  viewMode: DiffViewMode
  collapsed: boolean
  forcedLarge: boolean
  shownDeleted: boolean
  /** Names of the lines that the person unfolded. */
  unfolded?: ReadonlySet<number>
  /** The lines of the file's former version. */
  before?: NamedLines | null
  threads: FileThreads | undefined
  fileCount: number
  linesOf: (file: DiffFile) => DiffLineTable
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
 * The first match wins, so the order matters: a deleted file that wasn't opened says so even if
 * loading failed. Null means that the file has lines to show or still has to be loaded.
 */
function statusOf({ entry, state, forcedLarge, shownDeleted }: DiffSectionInput): DiffFileStatus | null {
  const file = state?.file ?? entry.file
  const isDeleted = file.kind === 'deleted'
  if (file.binary) return 'binary'
  if (isPureRename(file)) return 'rename'
  if (isDeleted && !shownDeleted) return 'deleted'
  if (state?.status === 'error') return 'error'
  // Opening a deleted file also lifts the size limit, so the person needn't confirm twice.
  if (!forcedLarge && !(isDeleted && shownDeleted) && file.additions + file.deletions > MAX_SHOWN_CHANGES)
    return 'large'
  // Only null or undefined counts as a missing text; an empty one is still a text.
  const text = isDeleted ? file.oldText : file.newText
  return state?.status === 'ready' && (text ?? null) === null ? 'unavailable' : null
}

/** First and last line number of a fold on one side; null when that side has no line in it. */
function hiddenRange(from: number, to: number, numberAt: (item: number) => number): HiddenRange | null {
  // A number of 0 means that the item has no line on this side. Both ends move inwards past such
  // items: numbers 0, 5, 6, 0 give 5 to 6.
  let [first, last] = [from, to]
  while (first <= last && !numberAt(first)) first++
  while (last > first && !numberAt(last)) last--
  return first > last ? null : { start: numberAt(first), end: numberAt(last) }
}

/**
 * Walks items and folds in step, which relies on the folds being in ascending order.
 */
function buildBody(input: DiffSectionInput, file: DiffFile, [header, gap]: [DiffVirtualRow, DiffVirtualRow]) {
  const { entry, viewMode, unfolded, threads, shownDeleted } = input
  const { key: fileKey } = entry
  const lines = nameLines(input.linesOf(file), input.before ?? null)
  const { names, table } = lines
  const items = viewMode === 'split' ? pairSplitDiffRows(table) : listUnifiedItems(table)
  const oldNumberAt = (item: number) => oldNumberOf(table, items, item)
  const newNumberAt = (item: number) => newNumberOf(table, items, item)
  // A deleted file that the person opened is shown whole, whatever its visible ranges.
  const isWhole = !entry.visibleRanges || (file.kind === 'deleted' && shownDeleted)
  const filter = isWhole ? null : filterRanges(table, items, entry.visibleRanges!)
  const folds = findFolds(items.count, items.isChanged, {
    contextLines: CONTEXT_LINES,
    minCollapsedLines: MIN_FOLDED_LINES,
  })

  const others: DiffVirtualRow[] = [header]
  // Order of the rows: a number from 0 up is an item, a negative one is −(index in `others` + 1).
  // The header at index 0 is therefore −1.
  const places: number[] = [-1]
  // `push` returns the new length, which is the new row's index plus 1, so the second entry in
  // `others` becomes −2.
  const addOther = (row: DiffVirtualRow) => places.push(-others.push(row))
  // Looks up both sides of each item, as a thread on an unchanged line may be filed under either
  // number.
  const countThreads = (from: number, to: number) => {
    let count = 0
    for (let item = from; threads?.size && item <= to; item++)
      for (const key of [`old:${oldNumberAt(item)}`, `new:${newNumberAt(item)}`])
        count += threads.get(key)?.threadIds.length ?? 0
    return count
  }
  let nextFold = 0
  for (let item = 0; item < items.count; item++) {
    const fold = folds[nextFold]
    if (fold?.startIndex === item) {
      // Moves on even if the filter drops this fold's row, or later folds would never match.
      nextFold++
      // Folded lines are unchanged, so they follow each other in the file as well.
      const folded = names.subarray(items.leftAt(item), items.leftAt(fold.endIndex) + 1)
      // One unfolded name is enough, so a fold that a new change splits in two stays open in both
      // parts.
      const expanded = !!unfolded && folded.some(name => unfolded.has(name))
      if (!filter || filter.keepsFold(fold.startIndex, fold.endIndex)) {
        // Built from the names at both ends, so the id survives changes above the fold but not a
        // change of its first or last line.
        const foldId = `${fileKey}::context-${folded[0]}-${folded.at(-1)}`
        addOther({
          kind: 'fold',
          rowId: `fold:${foldId}`,
          fileKey,
          size: FOLD_HEIGHT,
          foldId,
          lineCount: fold.lineCount,
          expanded,
          lines: folded,
          hiddenThreadCount: countThreads(fold.startIndex, fold.endIndex),
          hiddenOldRange: hiddenRange(fold.startIndex, fold.endIndex, oldNumberAt),
          hiddenNewRange: hiddenRange(fold.startIndex, fold.endIndex, newNumberAt),
        })
      }
      // Jumps to the fold's last item, and the loop's own step goes past it. An open fold goes on
      // below instead, so its first line follows the fold's row.
      if (!expanded) {
        item = fold.endIndex
        continue
      }
    }
    if (filter && !filter.keepsItem(item)) continue
    places.push(item)
    // Without threads, no row has to be named here, which spares work for every line.
    if (!threads?.size) continue
    const { rowId } = nameRow(fileKey, { names, items }, item)
    const place = { rowId, fileKey, oldNumber: oldNumberAt(item), newNumber: newNumberAt(item) }
    const thread = summarizeCommentThreadRow(place, file, threads)
    if (thread) addOther(thread)
  }
  addOther(gap)
  // Works on the table's lines and not on the items, so the marks don't depend on the layout.
  const near = markNearby(table.count, CONTEXT_LINES, table.isChanged)
  return new DiffSection(fileKey, new Int32Array(places), others, { ...lines, items, near, path: file.path })
}

export function buildFileSection(input: DiffSectionInput): DiffSection {
  const { entry, state, collapsed, fileCount } = input
  // The loaded file takes precedence over the entry's, which serves until there is a state.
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
  const around = (...rows: DiffVirtualRow[]) => DiffSection.of(fileKey, [header, ...rows, gap])
  // Comes before any work on the lines, so a closed file never has its diff computed here.
  if (collapsed) return around()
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
    // Shares the greatest list height among the files: with 10,000 files and lines of 20 pixels,
    // each gets at most 30,000,000 / 10,000 / 20 = 150 lines.
    const most = Math.min(MAX_PLACEHOLDER_LINES, Math.floor(MAX_LIST_HEIGHT / fileCount / LINE_HEIGHT))
    // An estimate from the number of changes: one addition and one deletion reserve four lines.
    const lines = Math.min(most, file.additions + file.deletions + 2)
    return around({
      kind: 'placeholder',
      rowId: `${fileKey}::placeholder`,
      fileKey,
      size: LINE_HEIGHT * Math.max(1, lines),
    })
  }
  return buildBody(input, file, [header, gap])
}
