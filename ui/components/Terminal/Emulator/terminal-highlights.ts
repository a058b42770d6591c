import type { IDisposable, Terminal } from '@xterm/xterm'
import type { BufferMatch } from './terminal-buffer.ts'

const COLORS = {
  dark: { match: '#5a4708', active: '#f2b632' },
  light: { match: '#ffe49a', active: '#f59f0a' },
}
const ACTIVE_TEXT = '#171717'
/** Maximum number of highlights, because each is an element in the page. */
const MAX_HIGHLIGHTS = 1000

export function createTerminalHighlights(
  terminal: () => Terminal | null,
  scheme: () => 'dark' | 'light',
): { show: (matches: readonly BufferMatch[], active: BufferMatch | null) => void } {
  let shown: IDisposable[] = []

  function mark(widget: Terminal, match: BufferMatch, isActive: boolean): void {
    const { baseY, cursorY } = widget.buffer.active
    let { row, column: x, length } = match
    for (; length > 0; row++, x = 0) {
      const width = Math.min(length, widget.cols - x)
      length -= width
      const marker = widget.registerMarker(row - baseY - cursorY)
      const decoration = widget.registerDecoration({
        marker,
        x,
        width,
        backgroundColor: COLORS[scheme()][isActive ? 'active' : 'match'],
        ...(isActive && { foregroundColor: ACTIVE_TEXT }),
        layer: isActive ? 'top' : 'bottom',
      })
      shown.push(marker)
      if (decoration) shown.push(decoration)
    }
  }
  return {
    show(matches, active) {
      for (const one of shown) one.dispose()
      shown = []
      const widget = terminal()
      if (!widget) return
      for (const match of matches.slice(-MAX_HIGHLIGHTS)) if (match !== active) mark(widget, match, false)
      if (active) mark(widget, active, true)
    },
  }
}
