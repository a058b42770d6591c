/*
 * Checks how a file's state and texts become rows, and how a list finds those rows again. The
 * helpers build a section from a few fields, put it in a `DiffRowList` and turn each row into a
 * short string, so that an expected layout reads as a list of line numbers. Later tests call the
 * list and the section directly for lookups, hunks, row identity across versions and heights.
 */
import { expect, test } from 'vitest'
import { diffLinesOf } from '../compare-texts.ts'
import { DiffRowList } from './diff-row-list.ts'
import { countVisualLines } from './diff-row-sizes.ts'
import { buildFileSection, type DiffSectionInput } from './diff-rows.ts'
import type { DiffFile, DiffFileLoadState, DiffVirtualRow, LineThreadSummary } from '../diff-types.ts'

/**
 * Text of `count` numbered lines with a newline at the end. Keys of `changes` count from 1: a
 * string replaces that line and may itself hold several lines, while null removes the line, so
 * that later ones move up.
 */
const numbered = (count: number, changes: Record<number, string | null> = {}) =>
  Array.from({ length: count }, (_, i) => (i + 1 in changes ? changes[i + 1] : `line ${i + 1}`))
    .filter(line => line !== null)
    .join('\n') + '\n'

function makeFile(fields: Partial<DiffFile> = {}): DiffFile {
  const counts = { additions: 1, deletions: 1, binary: false }
  return { path: 'a.ts', previousPath: null, kind: 'modified', ...counts, ...fields }
}
/**
 * Without an explicit status, a file that has a text counts as ready and one without is pending.
 * `fields` is spread last and can replace any input, even the entry.
 */
function section(
  file: DiffFile,
  fields: Partial<DiffSectionInput> = {},
  status?: DiffFileLoadState['status'],
) {
  const isLoaded = (file.newText ?? file.oldText ?? null) !== null
  const state = { status: status ?? (isLoaded ? 'ready' : 'pending'), file, revision: 0 } as const
  return buildFileSection({
    entry: { key: ':a.ts', file },
    state,
    viewMode: 'unified',
    collapsed: false,
    forcedLarge: false,
    shownDeleted: false,
    threads: undefined,
    fileCount: 1,
    linesOf: diffLinesOf,
    ...fields,
  })
}
const rowsOf = (...given: Parameters<typeof section>) => {
  const list = new DiffRowList([section(...given)])
  return list.slice(0, list.length)
}
/**
 * Unified rows read `old|new`, so `8|` is a removed line, `|8` an added one and `5|5` an unchanged
 * one. Split rows use a slash. A fold shows its number of lines and then the number of threads
 * hidden in it.
 */
function describeRow(row: DiffVirtualRow): string {
  if (row.kind === 'unified') return `${row.line.oldNumber ?? ''}|${row.line.newNumber ?? ''}`
  if (row.kind === 'split') return `${row.left?.line.oldNumber ?? ''}/${row.right?.line.newNumber ?? ''}`
  if (row.kind === 'fold') return `fold ${row.lineCount} ${row.hiddenThreadCount}`
  return row.kind === 'status' ? row.status : row.kind
}
/**
 * Drops the first and the last row, which are the file's header and the gap below it.
 */
const describeRows = (...given: Parameters<typeof section>) =>
  rowsOf(...given)
    .map(describeRow)
    .slice(1, -1)

// Each case gives file fields, section input, a load status and the expected rows. The limit for
// large diffs is inclusive: 20,000 additions without deletions still get a placeholder, while the
// default single deletion makes it 20,001 and hides the diff. A collapsed file leaves no rows
// between header and gap.
test.each<
  [string, Partial<DiffFile>, Partial<DiffSectionInput>, DiffFileLoadState['status'] | undefined, string[]]
>([
  ['binary', { binary: true }, {}, undefined, ['binary']],
  ['moved', { kind: 'renamed', additions: 0, deletions: 0 }, {}, undefined, ['rename']],
  ['deleted', { kind: 'deleted' }, {}, undefined, ['deleted']],
  [
    'deleted and shown',
    { kind: 'deleted', oldText: 'a\nb\n' },
    { shownDeleted: true },
    'ready',
    ['1|', '2|'],
  ],
  ['failed', {}, {}, 'error', ['error']],
  ['of 20,000 changes', { additions: 20_000, deletions: 0 }, {}, undefined, ['placeholder']],
  ['of more', { additions: 20_000 }, {}, undefined, ['large']],
  ['of more, wanted', { additions: 20_000 }, { forcedLarge: true }, undefined, ['placeholder']],
  ['without a text', {}, {}, 'ready', ['unavailable']],
  ['closed', { newText: 'a' }, { collapsed: true }, undefined, []],
  ['new', { kind: 'added', newText: 'a\nb' }, {}, undefined, ['|1', '|2']],
  [
    'unchanged',
    { oldText: numbered(9), newText: numbered(9) },
    {},
    undefined,
    numbered(9)
      .trim()
      .split('\n')
      .map((_, i) => `${i + 1}|${i + 1}`),
  ],
])('a file that is %s', (_, fields, input, status, expected) => {
  expect(describeRows(makeFile(fields), input, status)).toEqual(expected)
})

test('folds unchanged lines in both layouts, and puts changed ones beside each other', () => {
  const file = makeFile({ oldText: numbered(14), newText: numbered(14, { 8: 'changed\nand more' }) })
  expect(describeRows(file)).toEqual([
    'fold 4 0',
    '5|5',
    '6|6',
    '7|7',
    '8|',
    '|8',
    '|9',
    '9|10',
    '10|11',
    '11|12',
    '12|13',
    '13|14',
    '14|15',
  ])
  // The split layout pairs the removed line with the first added one as `8/8`; the second added
  // line has nothing on its left.
  expect(describeRows(file, { viewMode: 'split' }).slice(3, 7)).toEqual(['7/7', '8/8', '/9', '9/10'])
  // A single name from the fold is enough to open it. The fold's own row stays above the lines
  // that it reveals.
  const open = describeRows(file, { unfolded: new Set([2]) })
  expect(open.slice(0, 3)).toEqual(['fold 4 0', '1|1', '2|2'])
})

test('shows only the visible ranges of a file, and a fold between two of them', () => {
  const changes = { 5: 'a', 20: 'b', 40: 'c' }
  const file = makeFile({ oldText: numbered(50), newText: numbered(50, changes) })
  const range = (start: number) => ({ oldRange: { start, count: 1 }, newRange: { start, count: 1 } })
  const entry = (...starts: number[]) => ({ entry: { key: ':a.ts', file, visibleRanges: starts.map(range) } })
  expect(describeRows(file, entry(20))).toEqual([
    '17|17',
    '18|18',
    '19|19',
    '20|',
    '|20',
    '21|21',
    '22|22',
    '23|23',
  ])
  const two = describeRows(file, entry(5, 20))
  expect([two[0], two.find(row => row.startsWith('fold')), two.at(-1)]).toEqual(['2|2', 'fold 8 0', '23|23'])
  expect(describeRows(file, entry(10))).toEqual([])
})

test('threads stand under their line, and collapsed folds count the threads that they hide', () => {
  const thread = (id: string): LineThreadSummary => ({
    threadIds: [id],
    authorLogins: ['ada'],
    commentCount: 1,
    hasPendingDraft: false,
    resolvedThreadCount: 0,
    bodyChars: 1,
    bodyBreaks: 0,
    draftCount: 0,
    hasComposer: false,
  })
  const file = makeFile({ oldText: numbered(14), newText: numbered(14, { 8: 'x' }) })
  const threads = new Map([
    ['old:2', thread('hidden')],
    ['new:9', thread('b')],
    ['old:9', thread('a')],
  ])
  const rows = rowsOf(file, { threads })
  expect(rows.map(describeRow).filter(text => /fold|comment/.test(text))).toEqual([
    'fold 4 1',
    'commentThread',
  ])
  const row = rows.find(({ kind }) => kind === 'commentThread')
  expect(row).toMatchObject({
    rowId: 'comment::a.ts::l9',
    threadIds: ['a', 'b'],
    commentCount: 2,
    authorLogins: ['ada'],
  })
})

test('finds lines, folds and the first rows of changes', () => {
  const changes = { 10: 'a', 30: 'b', 33: 'c' }
  const changed = section(makeFile({ oldText: numbered(60), newText: numbered(60, changes) }))
  const list = new DiffRowList([changed, section(makeFile(), { entry: { key: 'b', file: makeFile() } })])
  const lineAt = (index: number) => describeRow(list.rowAt(index)!)
  expect(lineAt(list.findLine(':a.ts', 'new', 30))).toBe('|30')
  expect([list.findLine(':a.ts', 'new', 20), list.findFold(':a.ts', 'new', 20)?.lineCount]).toEqual([-1, 13])
  expect(list.findHunkStarts().map(({ rowIndex }) => lineAt(rowIndex))).toEqual([
    '7|7',
    '27|27',
    'fileHeader',
  ])
  // An offset equal to a row's top already belongs to that row, and one far below the end gives
  // the last row.
  const top = list.offsets[5]!
  expect([list.indexAtOffset(top), list.indexAtOffset(top + 1), list.indexAtOffset(1e9)]).toEqual([
    5,
    5,
    list.length - 1,
  ])
})

test.each(['unified', 'split'] as const)('two changes close to each other are two hunks: %s', viewMode => {
  const file = makeFile({ oldText: numbered(60), newText: numbered(60, { 30: 'b', 33: 'c', 34: 'd' }) })
  const list = new DiffRowList([section(file, { viewMode })])
  const changedAt = (line: number) => {
    const { firstRow, lastRow, read } = list.findHunk(list.findLine(':a.ts', 'new', line)) ?? {}
    return read && [lastRow! - firstRow! + 1, read().newStart, read().newLines]
  }
  const isSplit = viewMode === 'split'
  // An unchanged line between two changes belongs to the nearer one: 31 goes with 30, and 32 goes
  // with 33. A unified hunk has separate rows for old and new lines, so it has twice as many here
  // as a split one.
  expect([27, 30, 31].map(changedAt)).toEqual(Array(3).fill([isSplit ? 1 : 2, 29, ['b']]))
  expect([32, 34, 37].map(changedAt)).toEqual(Array(3).fill([isSplit ? 2 : 4, 32, ['c', 'd']]))
})

test.each(['unified', 'split'] as const)(
  'a row and an open fold stay with their lines when others are added or removed above: %s',
  viewMode => {
    const oldText = numbered(900)
    const list = (newText: string, ...given: [Partial<DiffSectionInput>?]) => {
      const body = section(makeFile({ oldText, newText }), { viewMode, ...given[0] })
      return { body: body.body!, rows: new DiffRowList([body]) }
    }
    const first = list(numbered(900, { 2: 'a', 500: 'b' }))
    const row = first.rows.rowAt(first.rows.findLine(':a.ts', 'new', 500))!
    // Names of all lines in the fold from 504 to 900, as if the person had opened it.
    const unfolded = new Set(first.rows.findFold(':a.ts', 'new', 700)!.lines)
    const changes = { 2: null, 500: 'b', 700: 'c' }
    const next = list(`new\n`.repeat(400) + numbered(900, changes), { before: first.body, unfolded })
    const lineAt = (line: number) => next.rows.findLine(':a.ts', 'new', line)
    expect(next.rows.findRow(row)).toBe(lineAt(899))
    // The same `rowId` shows that the row's identity follows the line and not its number.
    expect(next.rows.rowAt(lineAt(899))!.rowId).toBe(row.rowId)
    // The open fold became two, because a line in it has changed.
    expect([lineAt(850), lineAt(1000), lineAt(1200)].map(index => index > 0)).toEqual([false, true, true])
  },
)

test('a row is as high as its text needs', () => {
  const file = makeFile({ oldText: 'a\n', newText: `${'x'.repeat(25)}\n\tabcdefgh\n` })
  // At 10 columns, the 25 letters take three lines of 20 pixels. The tab and its eight letters
  // take 12 columns and so two lines.
  const fitted = section(file).fit(10)
  expect([1, 2, 3].map(i => fitted.sizeAt(i))).toEqual([20, 60, 40])
  // Fitting to zero columns again gives each line a single row's height.
  expect(fitted.fit(0).sizeAt(2)).toBe(20)
  // A tab that doesn't fit wraps to the next line.
  expect(countVisualLines('a\tb\tc\td', 13, 7)).toBe(3)
  // A wide letter doesn't fit into a single column that is left.
  expect(countVisualLines('文'.repeat(81), 162, 81)).toBe(3)
  // The tab takes 4 columns and 38 wide letters fill the other 76, so the remaining 22 go on the
  // second line.
  expect(countVisualLines(`\t${'文'.repeat(60)}`, 124, 80)).toBe(2)
})
