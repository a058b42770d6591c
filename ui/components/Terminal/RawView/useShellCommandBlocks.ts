import type { IDisposable, IMarker, Terminal } from '@xterm/xterm'
import { type Ref, ref, shallowReactive, type ShallowRef, shallowRef, watch } from 'vue'
import {
  createShellIntegrationParser,
  parseShellIntegrationMark,
  type ShellCommandBlock,
} from '@/model/terminals/shell-command-blocks.ts'

const MAX_BLOCKS = 500

export interface ShellCommandBlockEntry {
  block: ShellCommandBlock
  /** Whether the shell has reported the same line as was typed. Otherwise, the command can't be rerun. */
  isExact: boolean
  /** Element that covers the line of the prompt; null while this line is out of view. */
  element: HTMLElement | null
  rows: number
  /** The command's output, which is read when the command has ended. */
  output: string
  /** Current row of the command. It changes when the widget drops older lines. */
  firstRow: () => number
  dispose: () => void
}
interface ShellCommandBlocks {
  entries: ShallowRef<ShellCommandBlockEntry[]>
  isPromptEmpty: Ref<boolean>
  /** Text behind the prompt with the cursor's position in it; null while the shell isn't waiting for a command. */
  readLine: () => { text: string; cursor: number } | null
}

export function readToCursor({ buffer }: Terminal, firstRow: number, firstColumn = 0): string {
  const { baseY, cursorY, cursorX } = buffer.active
  const lastRow = baseY + cursorY
  let text = ''
  for (let row = firstRow; row <= lastRow; row++) {
    const line = buffer.active.getLine(row)
    if (!line || (row === lastRow && !cursorX)) break
    if (row > firstRow && !line.isWrapped) text += '\n'
    const from = row === firstRow ? firstColumn : 0
    text += line.translateToString(true, from, row === lastRow ? cursorX : undefined)
  }
  return text
}

/** Number of rows that a line takes at the terminal's current width. */
function countRows({ buffer }: Terminal, line: number): number {
  let rows = 1
  while (line + rows < buffer.normal.length && buffer.normal.getLine(line + rows)?.isWrapped) rows++
  return rows
}

export function useShellCommandBlocks(terminal: () => Terminal | null): ShellCommandBlocks {
  const entries = shallowRef<ShellCommandBlockEntry[]>([])
  const isPromptEmpty = ref(false)
  let readLine: ShellCommandBlocks['readLine'] = () => null

  function follow(widget: Terminal): () => void {
    const parser = createShellIntegrationParser()
    let prompt: { marker: IMarker; column: number } | null = null
    let running: { entry: ShellCommandBlockEntry; output: IMarker } | null = null

    function readInput(): string {
      const line = prompt && widget.buffer.active.getLine(prompt.marker.line)
      return line?.translateToString(true, prompt!.column) ?? ''
    }
    function forgetPrompt(): void {
      prompt?.marker.dispose()
      prompt = null
    }
    function reset(): void {
      for (const entry of entries.value) entry.dispose()
      entries.value = []
      forgetPrompt()
      running = null
      parser.reset()
      isPromptEmpty.value = false
    }

    /** Marks the row where the command was typed. This is below the prompt's row if something was printed there before. */
    function markTyped(command: string): IMarker {
      if (!prompt || prompt.marker.isDisposed) return widget.registerMarker(-1)
      const first = command.trimStart().split('\n')[0]!
      const holds = (text = '') => !!text.trim() && (text.startsWith(first) || first.startsWith(text.trim()))
      const { marker } = prompt
      if (holds(readInput().trimStart())) return marker
      const { active } = widget.buffer
      const cursor = active.baseY + active.cursorY
      let row = cursor - 1
      while (row > marker.line && !holds(active.getLine(row)?.translateToString(true))) row--
      // A line drawn for another width may not be found by its text. Take the line directly above the command's output.
      if (row <= marker.line) for (row = cursor - 1; active.getLine(row)?.isWrapped;) row--
      if (row <= marker.line) return marker
      marker.dispose()
      return widget.registerMarker(row - cursor)
    }
    function begin(block: ShellCommandBlock): void {
      const typed =
        prompt && !block.isCertain ? readToCursor(widget, prompt.marker.line, prompt.column).trim() : ''
      const marker = markTyped(block.command)
      const output = widget.registerMarker(0)
      prompt = null
      const decoration = widget.registerDecoration({ marker, width: widget.cols, layer: 'top' })
      if (!decoration) {
        marker.dispose()
        output.dispose()
        return
      }
      const isOther = typed !== '' && typed !== block.command.trim()
      const entry: ShellCommandBlockEntry = shallowReactive({
        block: isOther ? { ...block, command: typed } : block,
        isExact: !isOther,
        element: null,
        rows: 1,
        output: '',
        firstRow: () => marker.line,
        dispose() {
          decoration.dispose()
          marker.dispose()
          output.dispose()
        },
      })
      decoration.onRender(element => {
        entry.rows = countRows(widget, marker.line)
        element.style.width = '100%'
        element.style.height = `calc(${entry.rows} * ${element.style.lineHeight})`
        entry.element = element.style.display === 'none' ? null : element
      })
      // The decoration is removed with the command's line, which was cleared or dropped from the widget.
      decoration.onDispose(() => (entries.value = entries.value.filter(other => other !== entry)))
      running = { entry, output }
      entries.value = [...entries.value, entry]
      if (entries.value.length > MAX_BLOCKS) entries.value[0]!.dispose()
    }
    function end(block: ShellCommandBlock): void {
      if (!running) return
      const { entry, output } = running
      running = null
      if (!output.isDisposed) entry.output = readToCursor(widget, output.line)
      output.dispose()
      entry.block = { ...block, command: entry.block.command }
    }

    const handlers: IDisposable[] = [
      widget.parser.registerOscHandler(633, payload => {
        const mark = parseShellIntegrationMark(payload)
        // Ignore marks from a full-screen program, such as a shell in an editor.
        if (!mark || widget.buffer.active.type === 'alternate') return true
        if (mark.kind === 'B') {
          forgetPrompt()
          prompt = { marker: widget.registerMarker(0), column: widget.buffer.active.cursorX }
        }
        const block = parser.accept(mark)
        if (block?.status === 'running') begin(block)
        else if (block) end(block)
        return true
      }),
      widget.parser.registerEscHandler({ final: 'c' }, () => {
        reset()
        return false
      }),
      widget.onWriteParsed(() => {
        const { baseY, cursorY, cursorX } = widget.buffer.active
        const isAtStart = prompt?.marker.line === baseY + cursorY && prompt.column === cursorX
        // A shell may show a second prompt at the right end of the line. Several spaces separate it from typed text.
        isPromptEmpty.value = parser.atPrompt && isAtStart && /^(\s\s|\s*$)/.test(readInput())
      }),
    ]
    readLine = () => {
      if (!parser.atPrompt || !prompt || prompt.marker.isDisposed) return null
      if (widget.buffer.active.type === 'alternate') return null
      const before = readToCursor(widget, prompt.marker.line, prompt.column)
      const { baseY, cursorX, cursorY } = widget.buffer.active
      const behind = widget.buffer.active.getLine(baseY + cursorY)?.translateToString(true, cursorX) ?? ''
      // Leave out text after several spaces, which is the second prompt at the right end.
      return { text: before + behind.replace(/^\s*$|\s{2}.*/, ''), cursor: before.length }
    }
    return () => {
      readLine = () => null
      for (const handler of handlers) handler.dispose()
      reset()
    }
  }
  watch(terminal, (widget, _, onCleanup) => widget && onCleanup(follow(widget)), { immediate: true })
  return { entries, isPromptEmpty, readLine: () => readLine() }
}
