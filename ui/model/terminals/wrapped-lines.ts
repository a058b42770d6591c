export interface TerminalRow {
  text: string
  /** Continues the wrapped line of the row before. */
  isWrapped: boolean
}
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

/** Column and row of an offset, counted from 1. An offset between two rows belongs to the end of the first. */
export function offsetToCell(segments: LogicalLine['segments'], offset: number): { x: number; y: number } {
  const segment = segments.find(({ endOffset }) => endOffset >= offset) ?? segments.at(-1)
  if (!segment) return { x: 1, y: 1 }
  return { x: Math.min(offset, segment.endOffset) - segment.startOffset + 1, y: segment.lineIndex + 1 }
}
/** Column and row of the character at an offset. Between two rows, that is the start of the second. */
export function letterToCell(segments: LogicalLine['segments'], offset: number): { x: number; y: number } {
  const { x, y } = offsetToCell(segments, offset + 1)
  return { x: x - 1, y }
}
