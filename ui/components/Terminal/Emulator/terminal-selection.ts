import type { IBufferCellPosition, Terminal } from '@xterm/xterm'

const changing = new WeakSet<Terminal>()

/** Changes the selection without reporting it as a selection by the person. */
export function selectProgrammatically(terminal: Terminal, change: () => void): void {
  changing.add(terminal)
  try {
    change()
  } finally {
    changing.delete(terminal)
  }
}
/** Whether the program is changing the selection. Listeners ignore such changes. */
export const isProgrammaticSelection = (terminal: Terminal) => changing.has(terminal)

/** Remembers the selection before a change of width. The returned function selects the same words again, or none. */
export function holdSelection(terminal: Terminal): () => void {
  const range = terminal.getSelectionPosition()
  const { active } = terminal.buffer
  if (!range || active.type === 'alternate') return () => {}
  const text = terminal.getSelection()
  /** Remembers a position within its whole line, which may wrap differently later. */
  function hold({ x, y }: IBufferCellPosition): () => number {
    let first = y
    while (first > 0 && active.getLine(first)?.isWrapped) first--
    const marker = terminal.registerMarker(first - active.baseY - active.cursorY)
    const offset = (y - first) * terminal.cols + x
    return () => {
      const { line } = marker
      marker.dispose()
      return line < 0 ? NaN : line * terminal.cols + offset
    }
  }
  const [start, end] = [hold(range.start), hold(range.end)]
  return () => {
    const [from, to] = [start(), end()]
    if (to > from) terminal.select(from % terminal.cols, Math.floor(from / terminal.cols), to - from)
    if (terminal.getSelection() !== text) terminal.clearSelection()
  }
}
