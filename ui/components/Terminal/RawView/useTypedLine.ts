import type { IMarker, Terminal } from '@xterm/xterm'
import type { PromptLine } from '../Composer/useTerminalAutocomplete.ts'
import { readToCursor } from './useShellCommandBlocks.ts'

/**
 * Matches the usual prompts of shells. PowerShell's and cmd's end as those of many other programs do, but name a folder. On
 * Windows nothing else tells a shell from a program that it has started.
 */
const PROMPT = /[$#%❯➜] $|(?:^PS |[a-z]:\\).*> ?$/i
/** Matches the terminal's replies to queries. They are sent like keys, but don't change the line. */
const REPLY = /^\x1b(?:\[[?>]?[\d;]*[cnRIO]$|[P\]])/

export interface TypedLine {
  /** Follows what is sent to the shell. */
  note: (data: string) => void
  /** The line at the shell's prompt; null while it isn't known. */
  readLine: () => PromptLine | null
}

/**
 * Follows the line at the prompt of a shell that doesn't mark it, such as `sh`, by what is typed. After a key whose effect only
 * the shell knows, such as ArrowUp, the line is unknown until the next one begins.
 */
export function useTypedLine(terminal: () => Terminal | null, isWaiting: () => boolean): TypedLine {
  let typed: string | null = ''
  /** The end of the prompt; null before the first letter, and if that wasn't typed at a prompt. */
  let start: { marker: IMarker; column: number } | null = null

  function begin(line: '' | null): void {
    start?.marker.dispose()
    start = null
    typed = line
  }
  function isBehindPrompt(widget: Terminal): boolean {
    const { baseY, cursorY } = widget.buffer.active
    return PROMPT.test(readToCursor(widget, baseY + cursorY))
  }
  function take(sign: string): void {
    const widget = terminal()
    if (sign === '\r' || sign === '\n' || sign === '\x03') begin('')
    else if (typed === null) return
    else if (sign === '\x7f') typed = Array.from(typed).slice(0, -1).join('')
    else if (sign === '\x15') typed = ''
    else if (sign < ' ') begin(null)
    else {
      if (!typed && !start && widget && isBehindPrompt(widget))
        start = { marker: widget.registerMarker(0), column: widget.buffer.active.cursorX }
      typed += sign
    }
  }
  return {
    note(data) {
      if (!REPLY.test(data)) for (const sign of data) take(sign)
    },
    readLine() {
      const widget = terminal()
      if (!widget || typed === null || !isWaiting() || widget.buffer.active.type === 'alternate') return null
      if (!start) return !typed && isBehindPrompt(widget) ? { text: '', cursor: 0 } : null
      if (start.marker.isDisposed) return null
      // The shell shows the last keys a little later. If it shows other text, the keys meant something else to it.
      const text = readToCursor(widget, start.marker.line, start.column)
      return typed.startsWith(text) || text.startsWith(typed) ? { text, cursor: text.length } : null
    },
  }
}
