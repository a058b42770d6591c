export interface TerminalRow {
  text: string
  /** Goes on with the line of the row before. */
  isWrapped: boolean
}
/** A line as it was printed, with the rows that hold its parts. */
export interface LogicalLine {
  text: string
  segments: { lineIndex: number; startOffset: number; endOffset: number }[]
}

export function joinWrappedLines(rows: readonly TerminalRow[]): LogicalLine[] {
  const lines: LogicalLine[] = []
  for (const [lineIndex, row] of rows.entries()) {
    const last = lines.at(-1)
    const line = row.isWrapped && last ? last : { text: '', segments: [] }
    if (line !== last) lines.push(line)
    const startOffset = line.text.length
    line.text += row.text
    line.segments.push({ lineIndex, startOffset, endOffset: line.text.length })
  }
  return lines
}

/** Where a place in a line stands, column and row counted from one. The end of a row comes before the next one's start. */
export function offsetToCell(segments: LogicalLine['segments'], offset: number): { x: number; y: number } {
  const segment = segments.find(({ endOffset }) => endOffset >= offset) ?? segments.at(-1)
  if (!segment) return { x: 1, y: 1 }
  return { x: Math.min(offset, segment.endOffset) - segment.startOffset + 1, y: segment.lineIndex + 1 }
}
/** Where the letter behind an offset stands: at the end of a row that is the next one's start. */
export function letterToCell(segments: LogicalLine['segments'], offset: number): { x: number; y: number } {
  const { x, y } = offsetToCell(segments, offset + 1)
  return { x: x - 1, y }
}
