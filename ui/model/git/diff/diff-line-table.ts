/*
 * Gives access by index to the lines of a file comparison. The constructor compares the texts,
 * unless it is handed a result, and takes the counts from it; the methods then read from its
 * arrays and cut out texts when asked. Indexes count from 0 and line numbers from 1, where 0 means
 * that the line is missing on that side.
 */
import type { GitHunk } from '@shared/contract/git.ts'
import type { DiffLine } from '@shared/line-diff.ts'
import {
  ADDED,
  type ComparedLines,
  compareLines,
  CONTEXT,
  type FileTexts,
  LINE_KINDS,
  readLine,
  REMOVED,
} from '../compared-lines.ts'

/**
 * The lines of a compared file. It may have tens of thousands, of which some fifty are visible, so records and texts are made on
 * demand.
 */
export class DiffLineTable {
  readonly count: number
  readonly oldCount: number
  readonly newCount: number
  readonly maxColumns: number
  private readonly records = new Map<number, DiffLine>()

  constructor(
    private readonly texts: FileTexts,
    private readonly lines: ComparedLines = compareLines(texts),
  ) {
    this.count = lines.kinds.length
    this.oldCount = lines.oldStarts.length - 1
    this.newCount = lines.newStarts.length - 1
    this.maxColumns = lines.columns.reduce((most, width) => Math.max(most, width), 0)
  }

  /**
   * Arrow functions keep their table when taken off it, as listUnifiedItems does with isChanged.
   */
  isChanged = (at: number): boolean => this.lines.kinds[at] !== CONTEXT
  isRemoved = (at: number): boolean => this.lines.kinds[at] === REMOVED
  isAdded = (at: number): boolean => this.lines.kinds[at] === ADDED
  oldNumberAt = (at: number): number => this.lines.oldNumbers[at]!
  newNumberAt = (at: number): number => this.lines.newNumbers[at]!
  columnsAt = (at: number): number => this.lines.columns[at]!
  private readOld = (line: number) => readLine(this.texts.oldText ?? '', this.lines.oldStarts, line)
  private readNew = (line: number) => readLine(this.texts.newText ?? '', this.lines.newStarts, line)
  textAt(at: number): string {
    // Unchanged and added lines come from the new text; only removed ones, with new number 0, from
    // the old.
    const newNumber = this.newNumberAt(at)
    return newNumber ? this.readNew(newNumber - 1) : this.readOld(this.oldNumberAt(at) - 1)
  }
  listTexts = (from: number, to: number): string[] =>
    Array.from({ length: to - from }, (_, i) => this.textAt(from + i))
  /** The changed lines from `first` to `last` as a hunk. */
  readHunk(first: number, last: number): GitHunk {
    const side = (numbers: Int32Array, read: (line: number) => string) => {
      const own = numbers.subarray(first, last + 1).filter(Boolean)
      const before = numbers.subarray(0, first).findLast(Boolean) ?? 0
      return [before, Array.from(own, number => read(number - 1))] as const
    }
    const [oldStart, oldLines] = side(this.lines.oldNumbers, this.readOld)
    const [newStart, newLines] = side(this.lines.newNumbers, this.readNew)
    return { oldStart, newStart, oldLines, newLines }
  }
  lineAt(at: number): DiffLine {
    // Records are kept, so the same index gives the same object each time.
    let line = this.records.get(at)
    if (!line) {
      line = {
        kind: LINE_KINDS[this.lines.kinds[at]!]!,
        text: this.textAt(at),
        oldNumber: this.oldNumberAt(at) || null,
        newNumber: this.newNumberAt(at) || null,
      }
      this.records.set(at, line)
    }
    return line
  }
}
