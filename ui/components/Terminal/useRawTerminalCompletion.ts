import type { Terminal } from '@xterm/xterm'
import { useEventListener } from '@vueuse/core'
import { shallowRef, type ShallowRef, watch } from 'vue'
import { getEventShortcutKey } from '@/settings/shortcuts/event-key.ts'
import type { LineChange, PromptLine } from './Composer/useTerminalAutocomplete.ts'
import { type TerminalCompletion, useTerminalCompletion } from './Composer/useTerminalCompletion.ts'
import { terminalCellRect } from './Emulator/useTerminalSelectionSource.ts'

const DELETE = '\x7f'
/** Keys that delete the whole line, wherever the cursor is in it. */
const EMPTY_LINE = '\x15\x0b'

interface RawCompletionOptions {
  terminal: () => Terminal | null
  /** Text behind the shell's prompt; null while the shell isn't waiting for a command. */
  readLine: () => PromptLine | null
  writeInput: (data: string) => void
  runtimeKey: () => string | null
  projectId: () => string | null
  sessionId: () => string | null
}
export interface RawTerminalCompletion extends TerminalCompletion {
  caret: ShallowRef<DOMRect | null>
}

/**
 * Completion in a plain terminal, where the shell itself edits the line. The line is read from the screen, so that it includes
 * text that the shell has completed or recalled.
 */
export function useRawTerminalCompletion(options: RawCompletionOptions): RawTerminalCompletion {
  const caret = shallowRef<DOMRect | null>(null)
  /** How the last key changes the line. The shell shows the changed line only a little later. */
  let change: LineChange = 'recalled'
  /** Whether the shell is searching its history. It then shows the search text in place of the line. */
  let isSearching = false

  function measure(): DOMRect | null {
    const widget = options.terminal()
    if (!widget) return null
    const { baseY, cursorX, cursorY } = widget.buffer.active
    return (caret.value = terminalCellRect(widget, { x: cursorX, y: baseY + cursorY }))
  }
  const completion = useTerminalCompletion({
    ...options,
    enabled: () => options.readLine() !== null,
    readCaret: measure,
    isShellsOwn: true,
    applyEdit({ from, to, insert }) {
      change = 'completed'
      const { cursor, text } = completion.suggest.line.value
      const written = text.slice(from, cursor)
      const isWhole = from === 0 && to === text.length
      // Not every shell has keys that delete the line, so they are only used if the text doesn't just go on.
      if (to === cursor && insert.startsWith(written)) options.writeInput(insert.slice(written.length))
      else if (isWhole && text) options.writeInput(EMPTY_LINE + insert)
      else options.writeInput(DELETE.repeat(Array.from(written).length) + insert)
    },
  })
  const { suggest } = completion

  function follow(): void {
    const line = options.readLine()
    if (!line) {
      change = 'recalled'
      if (suggest.line.value.text) suggest.followLine({ text: '', cursor: 0 }, change)
      return
    }
    const { cursor, text } = suggest.line.value
    if (line.text === text && line.cursor === cursor) return
    suggest.followLine(line, change)
    measure()
  }
  watch(
    options.terminal,
    (widget, _, onCleanup) => {
      const listener = widget?.onWriteParsed(follow)
      onCleanup(() => listener?.dispose())
    },
    { immediate: true },
  )
  // Close the suggestions when the terminal loses the focus, and open none for output or answers that come later.
  useEventListener(
    () => options.terminal()?.element,
    'focusout',
    () => {
      change = 'recalled'
      suggest.close()
    },
  )
  // With `capture`, this runs before the terminal handles the key.
  useEventListener(
    () => options.terminal()?.element,
    'keydown',
    event => {
      if (event.isComposing) return
      if (completion.handleKeyEvent(event)) {
        event.preventDefault()
        event.stopPropagation()
        return
      }
      const { ctrlKey, key } = event
      const letter = ctrlKey ? (getEventShortcutKey(event) ?? '') : ''
      const isHistory = key === 'ArrowUp' || key === 'ArrowDown' || /^[NPRS]$/.test(letter)
      change = isHistory || isSearching ? 'recalled' : 'typed'
      if (/^[RS]$/.test(letter)) isSearching = true
      // Other keys that type no character end the search of the shell's history.
      else if (ctrlKey || (key.length > 1 && !/^(?:Backspace|Shift|Control)$/.test(key))) isSearching = false
    },
    { capture: true },
  )
  return { ...completion, caret }
}
