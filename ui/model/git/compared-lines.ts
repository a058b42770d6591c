import { diffTextLines } from '@shared/line-diff.ts'
import { expandedTextColumns, isEvenText } from './diff/diff-lines.ts'

export const LINE_KINDS = ['context', 'removed', 'added'] as const
export const [CONTEXT, REMOVED, ADDED] = [0, 1, 2]

export interface FileTexts {
  oldText?: string | null
  newText?: string | null
}

/** Two texts compared line by line. Typed arrays are transferred from the worker without being copied. */
export interface ComparedLines {
  /** Each line's index in `LINE_KINDS`. */
  kinds: Uint8Array
  /** Line numbers on both sides; 0 where the line is missing on that side. */
  oldNumbers: Int32Array
  newNumbers: Int32Array
  /** Each line's width in columns. */
  columns: Int32Array
  /** Offset at which each line of a side begins, and one more entry for the end. */
  oldStarts: Int32Array
  newStarts: Int32Array
}

/** Line `i` reaches from `starts[i]` to `starts[i + 1] - 1`, without its line break. */
function findStarts(text: string): Int32Array {
  const starts = [0]
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) starts.push(at + 1)
  if (starts.at(-1)! < text.length) starts.push(text.length + 1)
  return new Int32Array(starts)
}
export const readLine = (text: string, starts: Int32Array, line: number): string =>
  text.slice(starts[line], starts[line + 1]! - 1)

export function compareLines({ oldText, newText }: FileTexts): ComparedLines {
  const [from, to] = [oldText ?? '', newText ?? '']
  const lines = diffTextLines(oldText ?? null, to)
  const isEven = isEvenText(from) && isEvenText(to)
  const compared: ComparedLines = {
    kinds: new Uint8Array(lines.length),
    oldNumbers: new Int32Array(lines.length),
    newNumbers: new Int32Array(lines.length),
    columns: new Int32Array(lines.length),
    oldStarts: findStarts(from),
    newStarts: findStarts(to),
  }
  lines.forEach(({ kind, text, oldNumber, newNumber }, at) => {
    compared.kinds[at] = LINE_KINDS.indexOf(kind)
    compared.oldNumbers[at] = oldNumber ?? 0
    compared.newNumbers[at] = newNumber ?? 0
    compared.columns[at] = isEven ? text.length : expandedTextColumns(text)
  })
  return compared
}
