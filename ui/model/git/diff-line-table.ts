import { type DiffLine, diffTextLines, splitLines } from '@shared/line-diff.ts'
import { expandedTextColumns, isEvenText } from './diff-lines.ts'

export const LINE_KINDS = ['context', 'removed', 'added'] as const
const [CONTEXT, REMOVED, ADDED] = [0, 1, 2]

export interface FileTexts {
  oldText?: string | null
  newText?: string | null
}

/** What became of each line of two texts, as a place in `LINE_KINDS`. */
export function compareLineKinds(oldText: string | null, newText: string): Uint8Array {
  return Uint8Array.from(diffTextLines(oldText, newText), ({ kind }) => LINE_KINDS.indexOf(kind))
}

/**
 * The lines of a compared file. A file may have tens of thousands of them and a person sees fifty, so that records
 * are made only of those that are asked for.
 */
export class DiffLineTable {
  readonly count: number
  readonly oldCount: number
  readonly newCount: number
  /** The width of the longest line. */
  readonly maxColumns: number
  private readonly oldLines: readonly string[]
  private readonly newLines: readonly string[]
  /** The line's number on each side, 0 where it isn't. */
  private readonly oldNumbers: Int32Array
  private readonly newNumbers: Int32Array
  private readonly columns: Int32Array
  private readonly records = new Map<number, DiffLine>()

  constructor(
    { oldText, newText }: FileTexts,
    private readonly kinds = compareLineKinds(oldText ?? null, newText ?? ''),
  ) {
    this.count = kinds.length
    this.oldLines = splitLines(oldText ?? '')
    this.newLines = splitLines(newText ?? '')
    this.oldNumbers = new Int32Array(this.count)
    this.newNumbers = new Int32Array(this.count)
    this.columns = new Int32Array(this.count)
    const isEven = isEvenText(oldText ?? '') && isEvenText(newText ?? '')
    let [i, j, most] = [0, 0, 0]
    for (let at = 0; at < this.count; at++) {
      const kind = kinds[at]!
      if (kind !== ADDED) this.oldNumbers[at] = ++i
      if (kind !== REMOVED) this.newNumbers[at] = ++j
      const text = kind === REMOVED ? this.oldLines[i - 1]! : this.newLines[j - 1]!
      const width = isEven ? text.length : expandedTextColumns(text)
      this.columns[at] = width
      if (width > most) most = width
    }
    this.oldCount = i
    this.newCount = j
    this.maxColumns = most
  }

  isChanged = (at: number): boolean => this.kinds[at] !== CONTEXT
  isRemoved = (at: number): boolean => this.kinds[at] === REMOVED
  isAdded = (at: number): boolean => this.kinds[at] === ADDED
  oldNumberAt = (at: number): number => this.oldNumbers[at]!
  newNumberAt = (at: number): number => this.newNumbers[at]!
  columnsAt = (at: number): number => this.columns[at]!
  textAt(at: number): string {
    return this.newNumbers[at]
      ? this.newLines[this.newNumbers[at] - 1]!
      : this.oldLines[this.oldNumbers[at]! - 1]!
  }
  lineAt(at: number): DiffLine {
    let line = this.records.get(at)
    if (!line) {
      line = {
        kind: LINE_KINDS[this.kinds[at]!]!,
        text: this.textAt(at),
        oldNumber: this.oldNumbers[at] || null,
        newNumber: this.newNumbers[at] || null,
      }
      this.records.set(at, line)
    }
    return line
  }
}
