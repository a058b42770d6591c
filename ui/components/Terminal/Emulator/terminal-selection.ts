import type { IBufferCellPosition, Terminal } from '@xterm/xterm'

const changing = new WeakSet<Terminal>()

/** Changes what is selected without the person having chosen it. */
export function selectProgrammatically(terminal: Terminal, change: () => void): void {
  changing.add(terminal)
  try {
    change()
  } finally {
    changing.delete(terminal)
  }
}
/** For those who hear that the selection changes. */
export const isProgrammaticSelection = (terminal: Terminal) => changing.has(terminal)

/** In another width lines break elsewhere. Afterwards the same words are selected again, or none. */
export function holdSelection(terminal: Terminal): () => void {
  const range = terminal.getSelectionPosition()
  const { active } = terminal.buffer
  if (!range || active.type === 'alternate') return () => {}
  const text = terminal.getSelection()
  /** A place in its whole line, however that is broken. */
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
