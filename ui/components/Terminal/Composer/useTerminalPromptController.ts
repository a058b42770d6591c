import { encodePromptSubmission, quoteShellWord } from '@shared/terminals/blocks/prompt-submission.ts'
import { computed, type ComputedRef, type Ref, ref, shallowRef, watch } from 'vue'
import type { TerminalBlockMode } from '../Blocks/useTerminalBlockMode.ts'
import type { TerminalBlockStream } from '../Blocks/useTerminalBlockStream.ts'
import type { TerminalEmulator } from '../Emulator/useTerminalEmulator.ts'

/** What the editor of a composer offers to whoever fills it. */
export interface PromptEditorHandle {
  focus: () => void
  element: () => HTMLElement | null
}
/** Where the next command is written. */
export interface PromptComposer {
  text: Ref<string>
  /** Whether anything was sent: only a shell that waits is sent a command. */
  submit: (text?: string) => boolean
  fill: (text: string) => void
  changeDirectory: (path: string) => boolean
  /** What the blocks send: Ctrl+C at once, a line with its end as a command, other text to be written on. */
  routeBlockInput: (data: string) => void
  interrupt: () => void
  attach: (handle: PromptEditorHandle) => () => void
  /** Also before its editor is there. */
  focus: () => boolean
  focusProcess: () => void
}
export interface TerminalPromptController {
  composer: PromptComposer
  /** The composer is there, though a program that fills the screen may hide it. */
  shown: ComputedRef<boolean>
  hidden: ComputedRef<boolean>
  /** It takes the keyboard. */
  idle: ComputedRef<boolean>
  focusTerminal: () => boolean
  autoFocusTerminal: () => boolean
}
export interface TerminalPromptOptions {
  paneId: string
  blockMode: TerminalBlockMode
  emulator: Pick<TerminalEmulator, 'terminal' | 'writeTerminalData' | 'focusTerminal' | 'autoFocusTerminal'>
  /** The terminal with all that belongs to it. */
  container: () => HTMLElement | null
  runtimeKey: () => string | null
  projectId: () => string | null
  onError: (error: unknown) => void
}

function createComposer(
  stream: TerminalBlockStream,
  emulator: TerminalPromptOptions['emulator'],
): PromptComposer {
  const text = ref('')
  const editor = shallowRef<PromptEditorHandle | null>(null)
  const write = emulator.writeTerminalData
  let wantsFocus = false
  function fill(next: string): void {
    text.value = next
    editor.value?.focus()
  }
  function submit(line = text.value): boolean {
    const data =
      stream.atPrompt.value && encodePromptSubmission(line, { bracketedPaste: stream.bracketedPaste() })
    if (!data) return false
    write(data)
    if (line === text.value) text.value = ''
    return true
  }
  watch(stream.unfinished, line => line && !text.value && fill(`${line.text}\n`))
  return {
    text,
    submit,
    fill,
    changeDirectory: path => submit(`cd ${quoteShellWord(path)}`),
    routeBlockInput(data) {
      if (data === '\x03') write(data)
      else if (data.endsWith('\r')) submit(data.slice(0, -1))
      else fill(data)
    },
    interrupt() {
      if (stream.atPrompt.value) text.value = ''
      else write('\x03')
    },
    focus() {
      wantsFocus = editor.value === null
      editor.value?.focus()
      return true
    },
    attach(handle) {
      editor.value = handle
      if (wantsFocus) handle.focus()
      wantsFocus = false
      return () => {
        if (editor.value === handle) editor.value = null
      }
    },
    focusProcess: () => emulator.terminal.value?.focus(),
  }
}

/** The composer of one terminal, and which of the two has the keyboard. */
export function useTerminalPromptController({
  blockMode,
  container,
  emulator,
}: TerminalPromptOptions): TerminalPromptController {
  const { active, stream } = blockMode
  const composer = createComposer(stream, emulator)
  const shown = computed(() => active.value && stream.sawMarks.value)
  const fillsScreen = ref(false)
  watch(
    emulator.terminal,
    (widget, _, onCleanup) => {
      fillsScreen.value = widget?.buffer.active.type === 'alternate'
      const listener = widget?.buffer.onBufferChange(({ type }) => (fillsScreen.value = type === 'alternate'))
      onCleanup(() => listener?.dispose())
    },
    { immediate: true },
  )
  const hidden = computed(() => active.value && fillsScreen.value)
  const idle = computed(() => shown.value && stream.atPrompt.value && !hidden.value)
  // Who writes a command goes on in the program that it starts, and back.
  watch(
    idle,
    isIdle => {
      if (!container()?.contains(document.activeElement)) return
      if (isIdle) composer.focus()
      else composer.focusProcess()
    },
    { flush: 'post' },
  )
  return {
    composer,
    shown,
    hidden,
    idle,
    focusTerminal: () => (idle.value ? composer.focus() : emulator.focusTerminal()),
    autoFocusTerminal: () => (idle.value ? composer.focus() : emulator.autoFocusTerminal()),
  }
}
