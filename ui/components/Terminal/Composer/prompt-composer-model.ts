import type { UnfinishedLine } from '@shared/contract/terminals.ts'
import {
  EMPTY_LINE,
  encodePromptSubmission,
  quoteShellWord,
  readPromptSubmission,
  TELL_LINE,
} from '@shared/terminals/blocks/prompt-submission.ts'
import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { mayTakeKeyboard } from '@/commands/shortcuts/pane-keyboard.ts'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { cleanPastedText } from '@/model/terminals/pasted-text.ts'
import { readClipboardText } from '@/platform/clipboard.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import type { TerminalBlockStream } from '../Blocks/useTerminalBlockStream.ts'
import { createPromptHistoryNavigator, type PromptHistoryNavigator } from './prompt-history-navigator.ts'

/** What the editor of a composer offers to whoever fills it. */
export interface PromptEditorHandle {
  focus: () => void
  element: () => HTMLElement | null
  insert: (text: string) => void
  caret: () => number
  moveTo: (caret: number) => void
}
/** Where the next command is written. */
export interface PromptComposer {
  text: Ref<string>
  /** For an answer that comes late: writes nothing once the person has written on. */
  captureDraftSet: () => (text: string) => boolean
  history: PromptHistoryNavigator
  runtimeKey: () => string | null
  projectId: () => string | null
  /** Whether the command was taken. It is sent once the shell waits for one. */
  submit: (text?: string) => boolean
  fill: (text: string) => void
  /** What was sent last never arrived. Answers whether that was a line from here. */
  takeBack: () => boolean
  /** Keys that went to the running program, which may end before it reads them. */
  notePassed: (keys: string) => void
  /** Keys that were pressed beside the editor, such as before it was there. */
  takeKeys: (keys: string) => void
  /** The plain terminal comes to the front, and the draft goes on at the shell's own prompt. */
  handOver: () => void
  /** The other way round. */
  takeOver: () => void
  changeDirectory: (path: string) => boolean
  /** What the blocks send: Ctrl+C at once, a line with its end as a command, other text to be written on. */
  routeBlockInput: (data: string) => void
  interrupt: () => void
  /** No command runs, so keys are for the next one, also while the shell still prepares its prompt. */
  ownsKeys: () => boolean
  /** Keys that the shell itself must hear at its prompt. */
  sendKey: (key: string) => void
  attach: (handle: PromptEditorHandle) => () => void
  element: () => HTMLElement | null
  /** At the caret, where the person then goes on. */
  insert: (text: string) => void
  paste: () => Promise<void>
  /** Also before its editor is there. */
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
  /** One that has ended will never wait for a command. Answers whether another one comes. */
  beginNextShell: () => boolean
  focusProcess: () => void
  onError: (error: unknown) => void
}

/** What a shell has of this composer. */
interface HeldLine {
  taken: UnfinishedLine | null
  draftBefore: string
  sent: string | null
  ahead: string[]
}

/** A shell in which somebody has bound our key anew never answers it, and the next command must not wait for ever. */
const ANSWER_MS = 5000
/** Panes whose line somebody has read or written since the window was opened. */
const known = new Set<string>()
/** The borders of a paste, other keys without a letter, and answers that a program no longer waits for. */
// eslint-disable-next-line no-control-regex
const NO_TEXT = /\x1b(?:\[[\d;<?>]*[ -/]*[@-~]|O.|[^])?|[\0-\x08\x0b-\x1f\x7f]/g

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

  /** What the text holds because it was typed too early. */
  let taken: UnfinishedLine | null = null
  /**
   * Keys that the program was given since its last whole line, and the draft at that time. The program may not have read them:
   * until the shell tells of them, the draft may lack letters.
   */
  let passed = { keys: '', draft: '', isEdited: false, isAsked: false }
  /** What was written before the caret when those keys came, as when the shell gave way to another. */
  let draftBefore = ''
  /** Where it stood when the editor went with that shell. */
  let caretLeft: number | null = null
  /** What was written when the shell was asked for its own line. */
  let asked: string | null = null
  /** The last line that went from here, until the shell waits again. Other views may send it commands, too. */
  let sent: string | null = null
  /** The last block by then. */
  let sentAfter: string | undefined
  /** What was written before the command began. Keys that went to that command follow it. */
  let standing = ''

  /** A line that was sent and has come back by itself: a hand that types on means the next one. */
  let returned: string | null = null
  /** The same one: a phone that was out of reach may hear only later that it had begun. */
  let doubted: string | null = null
  /**
   * The draft of the last window. Keys that were pressed before the composer showed it begin another command; the up arrow brings
   * the draft back.
   */
  let leftover = known.has(paneId) ? '' : text.value
  let replaced: { text: string; at: number } | null = null
  let wasShown = false
  const isUnread = (line: string) => line !== '' && leftover === line && !wasShown

  /**
   * The beginning of the line that is being typed went to a program that ended with the backend. The rest could be another command,
   * so the first Enter doesn't run it.
   */
  let isTorn = false

  // A draft from before the first prompt counts as written before, as the composer isn't shown until then.
  watch(
    text,
    now => {
      caretLeft = null
      if (!now || !stream.sawMarks.value) standing = now
    },
    { flush: 'sync', immediate: true },
  )
  watch(
    text,
    (now, before) => {
      const isReturned = returned === before
      const wasUnread = isUnread(before)
      returned = null
      leftover = ''
      known.add(paneId)
      // Who goes on with a line that is complete begins another word.
      if (!before || !now.startsWith(before) || !/^\S/.test(now.slice(before.length))) return
      const typed = now.slice(before.length)
      if (isReturned) text.value = `${before}\n${typed}`
      else if (wasUnread) {
        replaced = { text: before, at: Date.now() }
        draftBefore = ''
        text.value = typed
      }
    },
    { flush: 'sync' },
  )

  function fill(next: string): void {
    text.value = next
    history.reset()
    editor.value?.focus()
  }
  function send(line: string): boolean {
    const command = line.replace(/(?:\r?\n)+$/, '')
    const data =
      stream.atPrompt.value && encodePromptSubmission(command, { bracketedPaste: stream.bracketedPaste() })
    if (!data) return false
    clearTimeout(answering)
    taken = asked = doubted = null
    passed.keys = ''
    sent = readPromptSubmission(data)
    sentAfter = stream.blocks.value.at(-1)?.id
    writeInput(data)
    if (line === text.value) draft.clear()
    standing = text.value
    history.reset()
    return true
  }
  /** Such a shell takes line by line, and what the first one starts may read the others. */
  async function askToSend(line: string): Promise<void> {
    const answer = await askConfirmation({
      title: 'Run these lines one by one?',
      description:
        'This shell takes each line as a command of its own. A command that reads input may take the lines after it.',
      confirmLabel: 'Run',
    })
    if (answer === true) send(line)
    editor.value?.focus()
  }
  function notePassed(keys: string): void {
    const added = keys.replaceAll('\r', '\n').replace(NO_TEXT, '')
    if (!added && keys !== '\x7f') {
      passed.isEdited = true
      return
    }
    // Behind a blank it goes on with that line.
    if (/^\S/.test(passed.keys + added) && isUnread(text.value)) {
      replaced = { text: text.value, at: Date.now() }
      text.value = ''
    }
    const line = added ? (passed.keys + added).split('\n').at(-1)! : passed.keys.slice(0, -1)
    passed = {
      keys: line,
      draft: passed.keys ? passed.draft : text.value,
      isEdited: passed.isEdited && !added.includes('\n'),
      isAsked: false,
    }
  }
  /** The shell has yet to tell of some of them, unless a program has read those. */
  const isMissing = () => passed.keys !== '' && passed.keys !== taken?.text
  let answering: ReturnType<typeof setTimeout> | undefined
  /** Lines that were submitted before the shell was ready for them. */
  let ahead: string[] = []
  function listJustRun(): string[] {
    const blocks = stream.blocks.value
    const at = blocks.findLastIndex(({ startedAt }) => (startedAt ?? 0) <= (replaced?.at ?? 0)) + 1
    const begun = blocks.map(({ command }) => command)
    const all = [...begun.toSpliced(at, 0, replaced?.text ?? ''), sent ?? '', ...ahead]
    return all.filter(Boolean).toReversed()
  }
  const isRunning = () => stream.blocks.value.at(-1)?.status === 'running'
  /** The shell waits again. */
  function goOn(): void {
    sent = null
    // Sending a line deletes the letters that stand at the shell's own prompt. Only the shell knows which of the passed keys are
    // there, and what became of letters among which arrow keys were pressed.
    if (isMissing() && (ahead.length > 0 || passed.isEdited)) {
      if (!passed.isAsked) askForLine()
      return
    }
    const next = ahead.shift()
    // An empty line waited for letters, and a program had read those.
    if (next !== undefined && !send(next)) goOn()
  }
  function askForLine(): void {
    passed.isAsked = true
    writeInput(TELL_LINE)
    clearTimeout(answering)
    answering = setTimeout(() => {
      passed.keys = ''
      if (stream.atPrompt.value) goOn()
    }, ANSWER_MS)
  }
  watch(
    stream.atPrompt,
    isReady => {
      clearTimeout(answering)
      if (isReady) return goOn()
      if (sent === null) standing = passed.keys ? passed.draft : text.value
      passed = { ...passed, keys: '', isEdited: false }
    },
    { flush: 'sync' },
  )
  watch(isRunning, isBegun => isBegun && sent !== null && (standing = text.value), { flush: 'sync' })
  watch(
    stream.blocks,
    () => {
      dropBegun()
      // A short command may have come and gone at once.
      if (sent !== null && stream.atPrompt.value && !isRunning()) goOn()
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => clearTimeout(answering))

  /** What the shells of other environments hold, while the pane shows this one's. */
  const others = new Map<string | null, HeldLine>()
  watch(
    runtimeKey,
    (now, before) => {
      others.set(before, { taken, draftBefore, sent, ahead })
      ;({ taken, draftBefore, sent, ahead } = others.get(now) ?? {
        taken: null,
        draftBefore: '',
        sent: null,
        ahead: [],
      })
      asked = null
      standing = text.value
    },
    { flush: 'sync' },
  )
  function submit(line = text.value): boolean {
    const isDraft = line === text.value
    // Several lines for a shell that takes them one by one need a confirmation first.
    const isOneByOne = !stream.bracketedPaste() && line.trim().includes('\n')
    const isIncomplete = isDraft && !isOneByOne && isMissing()
    if (!line.trim() && !isIncomplete) return false
    if (isTorn) {
      isTorn = false
      return false
    }
    // Until the shell has told that it has the last line, another one might become input of that.
    if (!stream.atPrompt.value || sent !== null || ahead.length > 0 || isIncomplete) {
      if (isShellRunning() ? isRunning() : !beginNextShell()) return false
      ahead.push(line)
      if (isDraft) draft.clear()
      if (stream.atPrompt.value && sent === null) goOn()
      return true
    }
    if (!isOneByOne) return send(line)
    void askToSend(line).catch(onError)
    return false
  }
  function hasBegun(line: string): boolean {
    const blocks = stream.blocks.value
    const at = blocks.findIndex(({ id }) => id === sentAfter)
    // While they come anew, an earlier one isn't taken for it.
    if (sentAfter && at < 0) return false
    return blocks.slice(at + 1).some(({ command }) => command.trim() === line.trim())
  }
  function dropBegun(): void {
    const line = doubted
    if (line === null || !hasBegun(line)) return
    doubted = null
    if (text.value === line || text.value.startsWith(`${line}\n`))
      text.value = text.value.slice(line.length + 1)
  }
  /** With what was written since. One that has begun is in the history: here the next Enter would run it once more. */
  function takeBack(): boolean {
    if (sent === null) {
      isTorn = true
      return false
    }
    const isDone = hasBegun(sent)
    const isWriting = text.value !== ''
    text.value = [isDone ? '' : sent, ...ahead, text.value].filter(Boolean).join('\n')
    returned = isWriting ? null : text.value
    doubted = isDone ? null : sent
    ahead = []
    sent = null
    if (isDone) isTorn = true
    return !isDone
  }
  // What was typed since goes on with the line.
  watch(
    stream.unfinished,
    line => {
      if (line && asked !== null) {
        const since = text.value.startsWith(asked) ? text.value.slice(asked.length) : ''
        taken = asked = null
        draftBefore = ''
        return fill(line.text + since)
      }
      if (!line || line.text !== sent) return
      const lines = [line.text, ...ahead, text.value]
      ahead = []
      sent = null
      fill(lines.join('\n'))
    },
    { flush: 'sync' },
  )
  // Keys that were pressed until a command ended stand at the shell's own prompt; those pressed since follow them.
  watch(
    stream.typedAhead,
    line => {
      if (asked !== null && line) {
        const since = text.value.startsWith(asked) ? text.value.slice(asked.length) : ''
        // What was written before there was this shell isn't there.
        if (line.text || taken) text.value = line.text + since
        taken = line
        draftBefore = ''
        asked = null
        return
      }
      // Enter may have come before the last of them.
      const isSent = ahead.length > 0 && sent === null
      const now = isSent ? ahead[0]! : text.value
      if (!taken) draftBefore = now.startsWith(standing) ? standing.slice(0, caretLeft ?? undefined) : ''
      const known = draftBefore + (taken?.text ?? '')
      taken = line
      if (line?.isWhole) {
        passed.keys = ''
        clearTimeout(answering)
      }
      const written = draftBefore + (line?.text ?? '')
      const whole = now.startsWith(known) ? written + now.slice(known.length) : now
      if (isSent) {
        ahead[0] = whole
        if (stream.atPrompt.value) goOn()
        return
      }
      if (whole === now) return
      const isCorrected = caretLeft !== null
      text.value = whole
      if (isCorrected) caretLeft = written.length
    },
    { flush: 'sync' },
  )

  function interrupt(): void {
    ahead = []
    // A line that has just gone is what is meant, though the shell has yet to tell that it runs.
    const isForProgram = !stream.atPrompt.value || sent !== null
    if (isForProgram) writeInput('\x03')
    // What was typed since the command goes with it; what stood there before is meant for the shell.
    if (isForProgram && standing) return
    draft.clear()
    history.reset()
  }
  function insert(added: string): void {
    editor.value?.insert(added)
    // Enter runs it, wherever the key was pressed.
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
    takeBack,
    notePassed,
    takeKeys(keys) {
      if (keys === '\r') submit()
      else if (keys === '\x03') interrupt()
      else if (keys === '\x7f') text.value = text.value.slice(0, -1)
      else text.value += keys.replaceAll('\r', '\n').replace(NO_TEXT, '')
    },
    handOver() {
      const line = text.value
      const isPossible = stream.atPrompt.value && (stream.bracketedPaste() || !line.includes('\n'))
      if (!isPossible || line === (taken?.text ?? '')) return
      taken = { text: line, at: 0 }
      draftBefore = ''
      writeInput(encodePromptSubmission(line, { bracketedPaste: true })?.slice(0, -1) ?? EMPTY_LINE)
    },
    takeOver() {
      if (!stream.atPrompt.value) return
      asked = text.value
      writeInput(TELL_LINE)
    },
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
      if (caretLeft !== null) handle.moveTo(caretLeft)
      caretLeft = null
      wasShown = true
      if (wantsFocus && mayTakeKeyboard(paneId)) handle.focus()
      wantsFocus = false
      return () => {
        if (editor.value !== handle) return
        caretLeft = handle.caret()
        editor.value = null
      }
    },
    element: () => editor.value?.element() ?? null,
    insert,
    async paste() {
      const pasted = cleanPastedText((await readClipboardText().catch(onError)) ?? '')
      if (pasted) insert(pasted)
    },
    focusProcess,
  }
}
