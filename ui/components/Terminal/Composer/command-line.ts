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

/** The field for a shell's next command, and what is known of the text at the shell's own hidden prompt. */
export interface CommandLine {
  phase: Phase
  /** The shell waits for a command. */
  atPrompt: boolean
  blocks: readonly Pick<TerminalBlock, 'id' | 'command' | 'status'>[]
  draft: string
  /** Position of the caret while the editor isn't mounted. */
  caret: number | null
  /** Submitted lines that wait for the shell. A partial one begins with keys that the shell hasn't reported yet. */
  queue: readonly { text: string; isPartial: boolean }[]
  /** The last sent line until its end, or after a lost connection until it is known to have begun. `after` is a block's ID. */
  sent: { text: string; after: string | undefined } | null
  /** Keys since the last Enter that went to the terminal. Either a program reads them, or they are at the shell's prompt. */
  passed: string
  /** Arrow keys and the like went there, too, so that only the shell knows the resulting text. */
  isUnclear: boolean
  /** The text at the shell's prompt, as far as it was reported. It is part of the draft, behind `head`. */
  ahead: string | null
  /** The draft before the caret when these keys were typed; null if they were typed elsewhere. */
  head: string | null
}
export type CommandLineEvent =
  /** `atPrompt` or `blocks` has changed. */
  | { type: 'prompt' | 'blocks' }
  | { type: 'edited'; draft: string }
  | { type: 'submitted'; text: string }
  | { type: 'interrupted' }
  /** Text went to the terminal; empty for keys without a character. */
  | { type: 'passed'; text: string }
  /** The shell has reported the text at its prompt; all of it if that was asked for. */
  | { type: 'reported'; text: string | null; isWhole: boolean }
  /** The shell has dropped an unfinished line. */
  | { type: 'unfinished'; text: string }
  /** Input never arrived. */
  | { type: 'lost' }
  /** The draft was typed at the shell's own prompt. */
  | { type: 'handedOver' }
  | { type: 'asked' | 'unanswered' }
  | { type: 'caret'; caret: number | null }

export const BACKSPACE = '\x7f'
const NOTHING_PASSED = { passed: '', isUnclear: false, ahead: null, head: null }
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
export const isMissingKeys = ({ ahead, passed }: CommandLine) => passed !== '' && passed !== ahead

/** Sends the next line if the shell is ready for it. */
function goOn(line: CommandLine): CommandLine {
  if (!line.atPrompt || line.phase === 'sent') return line
  const [next, ...queue] = line.queue
  // Sending a line deletes the text at the shell's own prompt, so all of it must be known before.
  if (isMissingKeys(line) && (next || line.isUnclear)) return { ...line, phase: 'asked' }
  if (!next) return line
  // An empty line was submitted because of passed keys, but a program has read these.
  if (!next.text.trim()) return goOn({ ...line, queue })
  const sent = { text: next.text, after: line.blocks.at(-1)?.id }
  return { ...line, phase: 'sent', queue, sent, ...NOTHING_PASSED }
}
function hasBegun({ blocks, sent }: CommandLine): boolean {
  if (!sent) return false
  const at = blocks.findIndex(({ id }) => id === sent.after)
  // While the blocks are loaded again, an earlier block with the same command must not count.
  if (sent.after && at < 0) return false
  return blocks.slice(at + 1).some(({ command }) => command.trim() === sent.text.trim())
}
/** Puts the text at the shell's prompt into the line that it was typed for, before the text typed since. */
function insertReported(line: CommandLine, reported: string | null): CommandLine {
  const { ahead, caret, queue } = line
  if (ahead === null && reported === null) return line
  const partial = queue.find(({ isPartial }) => isPartial)
  const old = partial?.text ?? line.draft
  const before = line.head ?? old.slice(0, caret ?? undefined)
  const head = ahead !== null || old.startsWith(before) ? before : ''
  const known = head + (ahead ?? '')
  const now = head + (reported ?? '')
  const text = old.startsWith(known) ? now + old.slice(known.length) : old
  const next = { ...line, ahead: reported, head }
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
      // A short command may have started and ended in one update.
      if (phase === 'sent')
        return atPrompt && !isProgramRunning(line) ? goOn({ ...line, phase: 'idle', sent: null }) : line
      if (!sent || !hasBegun(line)) return line
      // The next Enter would run the returned line again.
      const isFirst = `${draft}\n`.startsWith(`${sent.text}\n`)
      return { ...line, sent: null, draft: isFirst ? draft.slice(sent.text.length + 1) : draft }
    }
    case 'edited': {
      const typed = event.draft.startsWith(draft) ? event.draft.slice(draft.length) : ''
      // A space continues the returned line.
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
      const isFirst = !line.passed && line.ahead === null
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
        return { ...insertReported(line, event.text), phase: 'idle', ahead: null, head: null }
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
      return { ...line, ahead: draft, head: '' }
    case 'asked':
      return atPrompt && phase !== 'sent' ? { ...line, phase: 'asked' } : line
    case 'unanswered':
      return phase === 'asked' ? goOn({ ...line, phase: 'idle', passed: '' }) : line
    case 'caret':
      return { ...line, caret: event.caret }
  }
}
