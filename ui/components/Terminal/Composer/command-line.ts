import type { TerminalBlock } from '@shared/contract/terminals.ts'

/**
 * - `idle`: the next line is sent as soon as the shell waits for a command.
 * - `asked`: the shell was asked for the line at its own prompt.
 * - `sent`: a line was sent, and the shell hasn't waited for a command since. Another line could become the command's input.
 * - `returned`: the sent line never arrived and is in the draft again. Text typed directly behind it begins a new line.
 * - `torn`: the beginning of a line went to a program that ended with the backend. The rest could be another command, so the
 *   first Enter doesn't run it.
 */
type Phase = 'idle' | 'asked' | 'sent' | 'returned' | 'torn'

/** State of the field for a shell's next command, and what is known of the text at the shell's own hidden prompt. */
export interface CommandLine {
  phase: Phase
  /** Whether the shell waits for a command. */
  atPrompt: boolean
  blocks: readonly Pick<TerminalBlock, 'id' | 'command' | 'status'>[]
  draft: string
  /** Position of the caret, stored while the editor isn't mounted. */
  caret: number | null
  /** Submitted lines that wait for the shell. A partial one begins with keys that the shell hasn't reported yet. */
  queue: readonly { text: string; isPartial: boolean }[]
  /**
   * The line that was sent last, until its command has ended. After a lost connection, only until a block shows that it had
   * begun. `after` is the ID of the block before it.
   */
  sent: { text: string; after: string | undefined } | null
  /** Text that went to the terminal since the last Enter. A program reads it, or it stays at the shell's prompt. */
  passed: string
  /** Keys without text, such as arrow keys, went to the terminal, too. Only the shell knows the resulting text. */
  isUnclear: boolean
  /** The text at the shell's prompt, as far as the shell has reported it. The draft contains it behind `head`. */
  typedAhead: string | null
  /** The draft before the caret when that text was typed; null if it was typed in another view. */
  head: string | null
}
export type CommandLineEvent =
  /** `atPrompt` or `blocks` has changed, so the next line may be sent. */
  | { type: 'prompt' | 'blocks' }
  | { type: 'edited'; draft: string }
  | { type: 'submitted'; text: string }
  | { type: 'interrupted' }
  /** Text was typed into the terminal. It is empty for keys without a character. */
  | { type: 'passed'; text: string }
  /** The shell has reported the text at its prompt. `isWhole`: it was asked for all of the text. */
  | { type: 'reported'; text: string | null; isWhole: boolean }
  /** The shell found a line incomplete and cancelled it. */
  | { type: 'unfinished'; text: string }
  /** Input was lost before it reached the shell. */
  | { type: 'lost' }
  /** The draft was typed at the shell's own prompt, because the plain terminal replaces the composer. */
  | { type: 'handedOver' }
  | { type: 'asked' | 'unanswered' }
  | { type: 'caret'; caret: number | null }

export const BACKSPACE = '\x7f'
const NOTHING_PASSED = { passed: '', isUnclear: false, typedAhead: null, head: null }
export const EMPTY_COMMAND_LINE: CommandLine = {
  phase: 'idle',
  atPrompt: false,
  blocks: [],
  draft: '',
  caret: null,
  queue: [],
  sent: null,
  ...NOTHING_PASSED,
}

export const isProgramRunning = ({ blocks }: Pick<CommandLine, 'blocks'>) =>
  blocks.at(-1)?.status === 'running'
/** Whether the shell has yet to report some of the keys. A program may also have read them. */
export const isMissingKeys = ({ typedAhead, passed }: CommandLine) => passed !== '' && passed !== typedAhead

/** Sends the next line if the shell is ready for it. */
function goOn(line: CommandLine): CommandLine {
  if (!line.atPrompt || line.phase === 'sent') return line
  const [next, ...queue] = line.queue
  // Sending a line deletes the text at the shell's own prompt, so all of it must be known before.
  if (isMissingKeys(line) && (next || line.isUnclear)) return { ...line, phase: 'asked' }
  if (!next) return line
  // An empty line was submitted because the shell seemed to have text at its prompt. But a program had read it.
  if (!next.text.trim()) return goOn({ ...line, queue })
  const sent = { text: next.text, after: line.blocks.at(-1)?.id }
  return { ...line, phase: 'sent', queue, sent, ...NOTHING_PASSED }
}
function hasBegun({ blocks, sent }: CommandLine): boolean {
  if (!sent) return false
  const at = blocks.findIndex(({ id }) => id === sent.after)
  // While blocks are being loaded, an earlier block with the same command must not count.
  if (sent.after && at < 0) return false
  return blocks.slice(at + 1).some(({ command }) => command.trim() === sent.text.trim())
}
/** Puts the text at the shell's prompt into the line that it was typed for, before the text typed since. */
function insertReported(line: CommandLine, reported: string | null): CommandLine {
  const { typedAhead, caret, queue } = line
  if (typedAhead === null && reported === null) return line
  const partial = queue.find(({ isPartial }) => isPartial)
  const old = partial?.text ?? line.draft
  const before = line.head ?? old.slice(0, caret ?? undefined)
  const head = typedAhead !== null || old.startsWith(before) ? before : ''
  const known = head + (typedAhead ?? '')
  const now = head + (reported ?? '')
  const text = old.startsWith(known) ? now + old.slice(known.length) : old
  const next = { ...line, typedAhead: reported, head }
  if (partial) return { ...next, queue: queue.map(one => (one === partial ? { ...one, text } : one)) }
  return { ...next, draft: text, caret: caret === null || text === old ? caret : now.length }
}

export function step(line: CommandLine, event: CommandLineEvent): CommandLine {
  const { atPrompt, draft, phase, queue, sent } = line
  switch (event.type) {
    case 'prompt':
      if (atPrompt) return goOn(phase === 'sent' ? { ...line, phase: 'idle', sent: null } : line)
      return { ...line, phase: phase === 'asked' ? 'idle' : phase, passed: '', isUnclear: false }
    case 'blocks': {
      // A short command may have started and ended in one update. The next line can then be sent.
      if (phase === 'sent')
        return atPrompt && !isProgramRunning(line) ? goOn({ ...line, phase: 'idle', sent: null }) : line
      // Queued lines return to the draft if another command starts first, because that may change the folder for which they were
      // written.
      if (phase === 'idle' && queue.length && isProgramRunning(line))
        return {
          ...line,
          queue: [],
          draft: [...queue.map(({ text }) => text), draft].filter(Boolean).join('\n'),
        }
      if (!sent || !hasBegun(line)) return line
      // The command has begun, so remove it from the draft. Otherwise, the next Enter would run it again.
      const isFirst = `${draft}\n`.startsWith(`${sent.text}\n`)
      return { ...line, sent: null, draft: isFirst ? draft.slice(sent.text.length + 1) : draft }
    }
    case 'edited': {
      const typed = event.draft.startsWith(draft) ? event.draft.slice(draft.length) : ''
      // Text typed directly behind the returned line begins a new one, unless it starts with a space.
      const isNewLine = phase === 'returned' && draft !== '' && /^\S/.test(typed)
      return {
        ...line,
        phase: phase === 'returned' ? 'idle' : phase,
        draft: isNewLine ? `${draft}\n${typed}` : event.draft,
        caret: null,
      }
    }
    case 'submitted': {
      if (phase === 'torn') return { ...line, phase: 'idle' }
      const { text } = event
      const isDraft = text === draft
      const next = { text, isPartial: isDraft && isMissingKeys(line) }
      return goOn({ ...line, draft: isDraft ? '' : draft, queue: [...queue, next] })
    }
    case 'interrupted':
      return {
        ...line,
        phase: phase === 'torn' ? 'idle' : phase,
        queue: [],
        draft: isProgramRunning(line) ? draft : '',
      }
    case 'passed': {
      const { text } = event
      if (!text) return { ...line, isUnclear: true }
      const isFirst = !line.passed && line.typedAhead === null
      return {
        ...line,
        passed: text === BACKSPACE ? line.passed.slice(0, -1) : (line.passed + text).split('\n').at(-1)!,
        isUnclear: line.isUnclear && !text.includes('\n'),
        head: isFirst ? draft.slice(0, line.caret ?? undefined) : line.head,
      }
    }
    case 'reported': {
      const now = insertReported(line, event.text)
      const next: CommandLine = event.isWhole
        ? { ...now, phase: phase === 'asked' ? 'idle' : phase, passed: '' }
        : now
      return queue.length ? goOn(next) : next
    }
    case 'unfinished':
      if (phase === 'asked')
        return { ...insertReported(line, event.text), phase: 'idle', typedAhead: null, head: null }
      // Another view may have sent the line.
      if (phase !== 'sent') return line
      return {
        ...line,
        phase: 'idle',
        sent: null,
        queue: [],
        draft: [event.text, ...queue.map(({ text }) => text), draft].join('\n'),
      }
    case 'lost': {
      // A command that has started isn't returned, because the next Enter would run it again.
      const unstarted = hasBegun(line) ? null : sent
      const returned = phase === 'sent' ? unstarted : null
      const lines = [returned?.text, ...queue.map(({ text }) => text), draft]
      return {
        ...line,
        phase: !returned ? 'torn' : draft ? 'idle' : 'returned',
        sent: unstarted,
        queue: [],
        draft: lines.filter(Boolean).join('\n'),
      }
    }
    case 'handedOver':
      return { ...line, typedAhead: draft, head: '' }
    case 'asked':
      return atPrompt && phase !== 'sent' ? { ...line, phase: 'asked' } : line
    case 'unanswered':
      return phase === 'asked' ? goOn({ ...line, phase: 'idle', passed: '' }) : line
    case 'caret':
      return { ...line, caret: event.caret }
  }
}
