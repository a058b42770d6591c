import {
  EMPTY_LINE,
  encodePromptSubmission,
  quoteShellWord,
  TELL_LINE,
} from '@shared/terminals/blocks/prompt-submission.ts'
import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { mayTakeKeyboard } from '@/commands/shortcuts/pane-keyboard.ts'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { cleanPastedText } from '@/model/terminals/pasted-text.ts'
import { readClipboardText } from '@/platform/clipboard.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import type { TerminalBlockStream } from '../Blocks/useTerminalBlockStream.ts'
import {
  BACKSPACE,
  type CommandLine,
  type CommandLineEvent,
  EMPTY_COMMAND_LINE,
  isMissingKeys,
  isProgramRunning,
  step,
} from './command-line.ts'
import { createPromptHistoryNavigator, type PromptHistoryNavigator } from './prompt-history-navigator.ts'

/** The composer's editor, while it is mounted. */
export interface PromptEditorHandle {
  focus: () => void
  element: () => HTMLElement | null
  insert: (text: string) => void
  caret: () => number
  moveTo: (caret: number) => void
}
/** Model of the field for a shell's next command. */
export interface PromptComposer {
  text: Ref<string>
  /** Returns a function that sets the draft later, but only if the person hasn't changed it meanwhile. */
  captureDraftSet: () => (text: string) => boolean
  history: PromptHistoryNavigator
  runtimeKey: () => string | null
  projectId: () => string | null
  /** Submits a command, which is sent when the shell waits for one. Returns whether it was accepted. */
  submit: (text?: string) => boolean
  fill: (text: string) => void
  /** Notes that the draft has got another beginning, and whether the person has typed it. */
  noteBeginning: (isTyped: boolean) => void
  /**
   * The draft as a question for the agent: a single line behind a "#" that the person has typed. Null for any other draft, such as
   * commands that were copied together with a comment.
   */
  readQuestion: () => string | null
  /** Puts the last submitted line back into the draft, because it never reached the shell. Returns false if there is none. */
  takeBack: () => boolean
  /** Notes text that was sent to the running program. If the program ends without reading it, it begins the next command. */
  notePassed: (keys: string) => void
  /** Takes text that was typed outside of the editor, such as before it was mounted. */
  takeKeys: (keys: string) => void
  /** Called when the plain terminal replaces the composer: types the draft at the shell's own prompt. */
  handOver: () => void
  /** Called when the composer replaces the plain terminal: asks for the line at the shell's own prompt. */
  takeOver: () => void
  changeDirectory: (path: string) => boolean
  /** Input from the blocks: sends Ctrl+C at once, submits text that ends with Enter, and makes other text the draft. */
  routeBlockInput: (data: string) => void
  interrupt: () => void
  /** Whether keys belong to the next command, because none is running. This includes the time before the next prompt. */
  ownsKeys: () => boolean
  /** Sends a key to the shell's own prompt. */
  sendKey: (key: string) => void
  attach: (handle: PromptEditorHandle) => () => void
  element: () => HTMLElement | null
  /** Inserts text at the caret and focuses the editor. */
  insert: (text: string) => void
  paste: () => Promise<void>
  /** Focuses the editor. If it isn't mounted yet, it gets the focus later. */
  focus: () => boolean
  focusProcess: () => void
}
interface PromptComposerOptions {
  stream: TerminalBlockStream
  writeInput: (data: string) => void
  paneId: string
  runtimeKey: () => string | null
  projectId: () => string | null
  isShellRunning: () => boolean
  /** Starts a new shell if the current one has ended. Returns whether a new one is coming. */
  beginNextShell: () => boolean
  focusProcess: () => void
  onError: (error: unknown) => void
}

/**
 * Time limit for the shell to report the line at its prompt. Orvo asks for it by a key (`TELL_LINE`), and gets no answer if the
 * person's shell settings use that key for something else.
 */
const ANSWER_MS = 5000
/**
 * Ids of panes whose draft the person has seen or changed since this window was opened. In any other pane, the draft may still be
 * from the previous window, and newly typed text must not be appended to it.
 */
const seen = new Set<string>()
/** Ids of panes whose draft begins with text that wasn't typed, but pasted or taken from the history. */
const pasted = new Set<string>()
/** Input that isn't text: borders of a paste, keys without a character, and late replies to queries of a program. */
const NO_TEXT = /\x1b(?:\[[\d;<?>]*[ -/]*[@-~]|O.|[^])?|[\0-\x08\x0b-\x1f\x7f]/g

const withoutKeys = (input: string) => input.replaceAll('\r', '\n').replace(NO_TEXT, '')

export function createPromptComposerModel({
  stream,
  writeInput,
  paneId,
  runtimeKey,
  projectId,
  isShellRunning,
  beginNextShell,
  focusProcess,
  onError,
}: PromptComposerOptions): PromptComposer {
  const draft = useWorkspaceDraft(
    () => ['terminal-prompt', projectId(), runtimeKey(), paneId],
    () => '',
  )
  const text = draft.value
  const history = createPromptHistoryNavigator({ runtimeKey, projectId, justRun: () => listJustRun() })
  const editor = shallowRef<PromptEditorHandle | null>(null)
  let wantsFocus = false
  /** The previous window's draft, if a command was typed before the composer showed it. The up arrow recalls it. */
  let replaced: { text: string; at: number } | null = null

  /** State of the command line for each shell. A pane may show several environments in turn, which have their own shells. */
  const lines = new Map<string | null, CommandLine>()
  const line = () => lines.get(runtimeKey()) ?? { ...EMPTY_COMMAND_LINE, draft: text.value }
  let answering: ReturnType<typeof setTimeout> | undefined
  function dispatch(event: CommandLineEvent): void {
    const before = line()
    const now = step({ ...before, atPrompt: stream.atPrompt.value, blocks: stream.blocks.value }, event)
    lines.set(runtimeKey(), now)
    if (!now.draft && text.value) draft.clear()
    else if (now.draft !== text.value) text.value = now.draft
    if (now.phase === before.phase && now.sent === before.sent) return
    clearTimeout(answering)
    if (now.phase === 'asked') {
      writeInput(TELL_LINE)
      answering = setTimeout(dispatch, ANSWER_MS, { type: 'unanswered' })
    } else if (now.phase === 'sent') {
      const command = now.sent!.text.replace(/(?:\r?\n)+$/, '')
      writeInput(encodePromptSubmission(command, { bracketedPaste: stream.bracketedPaste() })!)
    }
  }
  const sync = { flush: 'sync' } as const
  watch(
    text,
    now => {
      if (now === line().draft) return
      seen.add(paneId)
      dispatch({ type: 'edited', draft: now })
    },
    sync,
  )
  watch(stream.atPrompt, () => dispatch({ type: 'prompt' }), sync)
  watch(stream.blocks, () => dispatch({ type: 'blocks' }), sync)
  watch(stream.unfinished, one => one && dispatch({ type: 'unfinished', text: one.text }), sync)
  watch(
    stream.typedAhead,
    one => dispatch({ type: 'reported', text: one?.text ?? null, isWhole: !!one?.isWhole }),
    sync,
  )
  onScopeDispose(() => clearTimeout(answering))

  function listJustRun(): string[] {
    const blocks = stream.blocks.value
    const at = blocks.findLastIndex(({ startedAt }) => (startedAt ?? 0) <= (replaced?.at ?? 0)) + 1
    const begun = blocks.map(({ command, isForgotten }) => (isForgotten ? '' : command))
    const { queue, sent } = line()
    const own = [sent?.text ?? '', ...queue.map(({ text: waiting }) => waiting)]
    return [...begun.toSpliced(at, 0, replaced?.text ?? ''), ...own].filter(Boolean).toReversed()
  }
  function fill(next: string): void {
    text.value = next
    history.reset()
    editor.value?.focus()
  }
  const isRunning = () => isProgramRunning({ blocks: stream.blocks.value })
  function submit(command = text.value, isConfirmed = false): boolean {
    const { phase, queue } = line()
    if (!command.trim() && !(command === text.value && isMissingKeys(line()))) return false
    if (!stream.atPrompt.value && (isShellRunning() ? isRunning() : !beginNextShell())) return false
    const isNext = stream.atPrompt.value && phase !== 'sent' && phase !== 'torn' && !queue.length
    if (isNext && !isConfirmed && !stream.bracketedPaste() && command.trim().includes('\n')) {
      void askToSubmit(command).catch(onError)
      return false
    }
    dispatch({ type: 'submitted', text: command })
    history.reset()
    return phase !== 'torn'
  }
  /** Asks before several lines are sent. Without bracketed paste, the first command may read the others as input. */
  async function askToSubmit(command: string): Promise<void> {
    const answer = await askConfirmation({
      title: 'Run these lines one by one?',
      description:
        'This shell takes each line as a command of its own. A command that reads input may take the lines after it.',
      confirmLabel: 'Run',
    })
    if (answer === true) submit(command, true)
    editor.value?.focus()
  }
  function notePassed(keys: string): void {
    const written = withoutKeys(keys)
    // If the typed text begins with a space, it continues the previous window's draft. Otherwise, it begins a new one.
    if (written && !seen.has(paneId)) {
      seen.add(paneId)
      if (text.value && /^\S/.test(written)) {
        replaced = { text: text.value, at: Date.now() }
        text.value = ''
      }
    }
    dispatch({ type: 'passed', text: keys === BACKSPACE ? keys : written })
  }
  function interrupt(): void {
    // Directly after a line was sent, Ctrl+C is meant for its command, even if the shell hasn't reported the start yet.
    if (!stream.atPrompt.value || line().phase === 'sent') writeInput('\x03')
    dispatch({ type: 'interrupted' })
    history.reset()
  }
  function insert(added: string): void {
    editor.value?.insert(added)
    // Focus the editor, so that Enter runs the line wherever the key was pressed.
    editor.value?.focus()
  }

  return {
    text,
    captureDraftSet: draft.captureSet,
    history,
    runtimeKey,
    projectId,
    submit,
    fill,
    noteBeginning(isTyped) {
      if (isTyped) pasted.delete(paneId)
      else pasted.add(paneId)
    },
    readQuestion() {
      const question = /^#(.*)$/.exec(text.value.trim())
      return question && !pasted.has(paneId) ? question[1]!.trim() : null
    },
    takeBack() {
      dispatch({ type: 'lost' })
      return line().phase !== 'torn'
    },
    notePassed,
    takeKeys(keys) {
      if (keys === '\r') submit()
      else if (keys === '\x03') interrupt()
      else if (keys === BACKSPACE) text.value = text.value.slice(0, -1)
      else text.value += withoutKeys(keys)
    },
    handOver() {
      const { draft: written, typedAhead } = line()
      const isPossible = stream.atPrompt.value && (stream.bracketedPaste() || !written.includes('\n'))
      if (!isPossible || written === (typedAhead ?? '')) return
      dispatch({ type: 'handedOver' })
      writeInput(encodePromptSubmission(written, { bracketedPaste: true })?.slice(0, -1) ?? EMPTY_LINE)
    },
    takeOver: () => dispatch({ type: 'asked' }),
    changeDirectory: path => submit(`cd ${quoteShellWord(path)}`),
    routeBlockInput(data) {
      if (data === '\x03') writeInput(data)
      else if (data.endsWith('\r')) submit(data.slice(0, -1))
      else fill(data)
    },
    interrupt,
    ownsKeys: () => !isRunning(),
    sendKey: key => stream.atPrompt.value && writeInput(key),
    focus() {
      wantsFocus = editor.value === null
      editor.value?.focus()
      return true
    },
    attach(handle) {
      editor.value = handle
      seen.add(paneId)
      const { caret } = line()
      if (caret !== null) handle.moveTo(caret)
      dispatch({ type: 'caret', caret: null })
      if (wantsFocus && mayTakeKeyboard(paneId)) handle.focus()
      wantsFocus = false
      return () => {
        if (editor.value !== handle) return
        dispatch({ type: 'caret', caret: handle.caret() })
        editor.value = null
      }
    },
    element: () => editor.value?.element() ?? null,
    insert,
    async paste() {
      const pasted = cleanPastedText((await readClipboardText().catch(onError)) ?? '')
      if (pasted) insert(pasted)
    },
    focusProcess() {
      wantsFocus = false
      focusProcess()
    },
  }
}
