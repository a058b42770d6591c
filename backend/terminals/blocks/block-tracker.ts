import { unescapeMarkText } from '@shared/terminals/mark-text.ts'
import type { TerminalBlock } from '@shared/contract/terminals.ts'
import { isInterrupted } from '@shared/terminals/terminal-status.ts'
import { type ShellMark } from '../shell-marks.ts'
import { BlockList, type TrackedBlock } from './block-list.ts'
import type { CommandOrigin } from './shell-command-run.ts'
import {
  beginsEmptied,
  endsInLine,
  findEmptied,
  findPrompt,
  hasVisibleText,
  visibleText,
  withoutOpenLine,
  withoutUnreadKeys,
} from './printed-text.ts'
import { toBytes, TypedKeys } from './typed-keys.ts'

/** If more text than this is printed between two commands, only its end is examined. */
const MAX_GAP = 256 * 1024
/** If a command clears the terminal and prints no more than this, the blocks of earlier commands are removed. */
const MAX_CLEARING = 1024
/** How much of the end of a command's output is searched for a line without a line break, and for a cleared screen. */
const TAIL = 4096
const MAX_GREETING = 4096
const LINE_FEED = 10
const ESCAPE = 27
const SCREEN_TAKEN = '\x1b[?1049h'
const SCREEN_LEFT = '\x1b[?1049l'
const PASTES_ON = '\x1b[?2004h'
const PASTES_OFF = '\x1b[?2004l'
/**
 * Shell commands that ask for a line of input. They use the shell's own line editor, so the terminal looks as if the shell waited
 * for a command.
 */
const ASKS = /\b(?:read|vared)\b/
const PROMPT_START = '\x1b]633;A'
const PROMPT_END = '\x1b]633;B'

/**
 * State of the shell: it starts, runs a command, runs its hooks before the prompt, is about to draw the prompt, waits at the
 * prompt, has been sent a line, has accepted that line, or has been told to drop it.
 */
type Phase = 'starting' | 'running' | 'hooks' | 'ready' | 'waiting' | 'submitted' | 'taken' | 'cancelled'

export interface StoredBlocks {
  blocks: TerminalBlock[]
  /** Offset of the end of the output at the time when the blocks were stored. */
  endOffset: number
  /** Text that the shell printed before its first prompt. */
  greeting?: string
}
export interface BlockTrackerEvents {
  begun?: (block: TerminalBlock, origin: CommandOrigin) => void
  ended?: (block: TerminalBlock, origin: CommandOrigin) => void
  /**
   * Called when the shell waits for the rest of a line, such as a missing quotation mark. The text has to go back to the composer
   * (the app's own command field), and the line in the shell has to be cancelled.
   */
  unfinished?: (text: string) => void
  /**
   * Called when the shell has to be asked which line stands at its prompt: keys were typed before the prompt was there, or the
   * shell hasn't run the submitted line, and may have put a changed one there, as for "!!".
   */
  askLine?: () => void
  /** Called when the terminal was cleared. `at` is the offset up to which its output is gone. */
  cleared?: (at: number) => void
}

/** Fields of a block for output that belongs to no command. */
const noCommand = () => ({ command: '', cwd: '', startedAt: Date.now(), origin: 'other' as const })
const countBlank = (text: string) => /^(?:\r|\n)*/.exec(text)![0].length

/** Compares commands without spaces, line breaks and ";", because bash joins the lines of a command by "; ". */
function isSameCommand(first: string, second: string): boolean {
  const [a, b] = [first, second].map(command => command.replace(/[\s;]+/g, ''))
  return a === b
}

/** Reads the time from a mark of the shell. Some shells report microseconds, but the first 13 digits are always milliseconds. */
function readTime(rest: string): number | null {
  const digits = /OrvoTime=(\d{13})/.exec(rest)?.[1]
  return digits ? Number(digits) : null
}

/**
 * Divides a shell's output into blocks, one for each command. Orvo makes the shell print invisible marks before and after each
 * prompt and command; the blocks are found by these marks and by the text between them. What the shell prints before its prompt gets
 * blocks of its own.
 */
export class BlockTracker {
  readonly list = new BlockList()
  private size = { cols: 80, rows: 24 }

  private phase: Phase = 'starting'
  private offset = 0
  /** Output since the phase last changed, and where that output begins. */
  private gap = ''
  private gapStart = 0
  /**
   * Output of the shell's hooks before the last prompt. A theme prints the same text each time, so a repetition gets no block.
   */
  private hookText = ''
  /** Output of the shell before its first prompt. When it is started again, it prints the same text, which then gets no block. */
  private greeting = ''
  private tail = ''
  private isScreenTaken = false
  private submitted: string | null = null
  /** True once the shell has reported the line that it is about to run. */
  private isAccepted = false
  private command = ''
  private readonly keys = new TypedKeys()
  /** Offset at which the last prompt begins. */
  private promptAt = 0
  /**
   * Running block for what the shell prints while it has no prompt and runs no command, such as a question of its start file, or
   * everything if the shell marks no prompts. As for any running block, views show its output as it comes, and send it the keys.
   */
  private unprompted: TrackedBlock | null = null

  /** Name of the shell that has drawn the last prompt. */
  shellName = ''
  /** Commands that the shell still had in the background, or stopped, at its last prompt. Each with its process. */
  jobs: { pid: number; command: string }[] = []

  constructor(private readonly events: BlockTrackerEvents = {}) {}

  /** True if the shell keeps an unfinished line in its editor. Others print a second prompt for the rest. */
  get keepsLines(): boolean {
    return this.shellName === 'fish'
  }
  /** True between a command's end and the next prompt, when the shell hasn't told yet whether it has left jobs. */
  get hasUntoldJobs(): boolean {
    return this.phase === 'hooks'
  }
  /**
   * True if a command is running, but something waits for a line in the way that a shell does. It may be another shell, which
   * doesn't print the marks.
   */
  get seemsReady(): boolean {
    const isAsking = ASKS.test(this.list.running?.command ?? '')
    return this.phase === 'running' && this.list.shell.bracketedPaste && !isAsking
  }

  /** Reads new output, in which the marks have been found already. */
  take(bytes: Buffer, marks: readonly ShellMark[]): void {
    const base = this.offset
    let from = 0
    for (const mark of marks) {
      // The beginning of the mark may have come with the previous output.
      const start = Math.max(from, mark.start)
      if (start > from) this.read(bytes.subarray(from, start), base + from)
      this.offset = base + start
      this.takeMark(mark, base + start, base + mark.end)
      from = mark.end
    }
    if (from < bytes.length) this.read(bytes.subarray(from), base + from)
    this.offset = base + bytes.length
  }

  private read(bytes: Buffer, at: number): void {
    this.offset = at + bytes.length
    if (this.phase === 'running') return this.readOutput(bytes)
    const text = bytes.toString('latin1')
    const before = this.gap.length
    this.gap += text
    // Searches a little of the earlier output again, because an escape sequence may be divided between two pieces.
    const fresh = Math.max(0, before - 16)
    // Only a command ends the mode for pastes. fish 4 also turns it off while it waits, but reads pastes all the same.
    if (this.gap.includes(PASTES_ON, fresh)) this.list.changeShell({ bracketedPaste: true })
    if (this.phase === 'ready') this.awaitPrompt()
    else if (this.phase === 'waiting') this.readAtPrompt(text)
    // fish also turns the mode for pastes off and on around key bindings, so that doesn't tell that it has taken the line.
    else if (this.phase === 'submitted' && this.keepsLines) this.readComplaint()
    else if (this.phase === 'submitted') {
      const taken = this.gap.indexOf(PASTES_OFF, fresh)
      if (taken >= 0)
        this.enter('taken', this.gapStart + taken + PASTES_OFF.length, taken + PASTES_OFF.length)
    } else if (this.phase === 'cancelled' && this.gap.includes(PROMPT_START)) this.wait()
    if (this.phase === 'taken' && this.gap.includes(PASTES_ON)) this.readNextPrompt()
    this.showUnprompted()
    if (this.gap.length > MAX_GAP) {
      this.gapStart += this.gap.length - TAIL
      this.gap = this.gap.slice(-TAIL)
    }
  }
  private showUnprompted(): void {
    const hasNoPrompt = this.phase === 'starting' || this.phase === 'hooks' || this.phase === 'taken'
    // Before the terminal's first marks, there are no blocks, and views show all output of the shell as it comes.
    if (!hasNoPrompt || this.unprompted || !this.list.shell.sawMarks) return
    const text = this.readHooks()
    if (!hasVisibleText(text)) return
    const outputStart = this.gapStart + countBlank(text)
    this.unprompted = this.list.add({
      ...noCommand(),
      ...this.size,
      status: 'running',
      outputStart,
      outputEnd: null,
    })
  }
  private dropUnprompted(): void {
    if (!this.unprompted) return
    this.list.remove(new Set([this.unprompted]))
    this.unprompted = null
  }
  /** Returns what the shell and its hooks have printed since the last command, without the keys that the terminal has shown. */
  private readHooks(): string {
    // If a hook has failed, zsh reports its prompt only after it was drawn, so the text up to the prompt is cut off here.
    const [printed] = this.gap.split(PROMPT_START, 1)
    return withoutUnreadKeys(withoutOpenLine(printed!), this.keys.ahead, !this.keys.areKnown)
  }
  private enter(phase: Phase, gapStart: number, cut = this.gap.length): void {
    this.dropUnprompted()
    this.phase = phase
    this.gapStart = gapStart
    this.gap = this.gap.slice(cut)
  }

  private readOutput(bytes: Buffer): void {
    const block = this.list.last!
    block.lineCount += this.countLines(bytes)
    const text = bytes.toString('latin1', Math.max(0, bytes.length - TAIL))
    this.tail = (this.tail + text).slice(-TAIL)
    if (bytes.includes(ESCAPE)) this.followPastes(this.tail.slice(-text.length - 16))
  }
  /** Counts the lines of an output. Those of a full-screen program are left out, because they disappear when it ends. */
  private countLines(bytes: Buffer): number {
    let count = 0
    for (let rest = bytes; rest.length;) {
      const border = rest.indexOf(this.isScreenTaken ? SCREEN_LEFT : SCREEN_TAKEN)
      const part = border < 0 ? rest : rest.subarray(0, border)
      if (!this.isScreenTaken)
        for (let at = part.indexOf(LINE_FEED); at >= 0; at = part.indexOf(LINE_FEED, at + 1)) count++
      if (border < 0) break
      this.isScreenTaken = !this.isScreenTaken
      rest = rest.subarray(border + 1)
    }
    return count
  }
  private followPastes(text: string): void {
    const on = text.lastIndexOf(PASTES_ON)
    const off = text.lastIndexOf(PASTES_OFF)
    if (on !== off) this.list.changeShell({ bracketedPaste: on > off })
  }

  /**
   * Waits until the prompt is drawn. Between the shell's mark and its prompt, there may be messages about background jobs, which
   * get a block.
   */
  private awaitPrompt(): void {
    const begins = findPrompt(this.gap)
    if (begins < 0) return
    this.addPrinted(withoutUnreadKeys(this.gap.slice(0, begins), this.keys.ahead), this.gapStart)
    this.enter('waiting', this.gapStart + begins, begins)
    this.noteReady()
    if (this.submitted !== null || this.keys.mayBeUnread) this.askLine()
    this.submitted = null
    this.noteTypedAhead()
  }
  private noteReady(): void {
    if (!this.list.shell.atPrompt && (this.gap.includes(PROMPT_END) || this.list.shell.bracketedPaste))
      this.list.changeShell({ atPrompt: true })
  }
  private askLine(): void {
    this.keys.isAsked = true
    this.events.askLine?.()
  }
  private noteTypedAhead(): void {
    if (this.keys.isAsked) return
    const text = this.keys.line
    // The shell runs a complete line at once, so there is nothing to show in the composer.
    if (text === null) return
    if ((this.list.shell.typedAhead?.text ?? '') !== text)
      this.list.changeShell({ typedAhead: text ? { text, at: this.promptAt } : null })
  }
  /**
   * Removes typed keys from the end of the last command's output, where the terminal has shown them. They are at the prompt now,
   * so the command hasn't read them.
   */
  private cutUnread(keys: string): void {
    const block = this.list.last
    let shown = keys
    // Leaves out keys that were typed after the command's end, because they aren't in its output.
    while (!this.tail.endsWith(shown) || !this.keys.wereShownAtEnd(shown)) shown = shown.slice(0, -1)
    if (!block?.command || block.outputEnd === null || !shown) return
    const before = Number(endsInLine(this.tail))
    this.tail = this.tail.slice(0, -shown.length)
    block.outputEnd -= shown.length
    block.lineCount += Number(endsInLine(this.tail)) - before - (shown.split('\n').length - 1)
    this.list.note(block)
  }
  /**
   * Reads what is printed while the shell waits. It draws its prompt again and again, and background programs print in between, which
   * nothing tells apart. So only the plain view shows it.
   */
  private readAtPrompt(text: string): void {
    this.noteReady()
    this.noteCleared(text)
    this.noteTypedAhead()
  }
  /** Notes that a key has cleared the terminal. Many people have one that also erases the lines above the screen. */
  private noteCleared(text: string): void {
    const cleared = this.keys.isTyped ? findEmptied(this.gap.slice(-text.length - 3)) : -1
    if (cleared < 0) return
    this.clear()
    this.events.cleared?.(this.offset - Math.min(this.gap.length, text.length + 3) + cleared)
  }
  /**
   * Finds the error that fish prints for a line with a mistake. It doesn't run such a line, and draws its prompt again with the
   * line in it.
   */
  private readComplaint(): void {
    const complaint = this.gap.indexOf('\nfish: ') + 1
    const prompt = complaint && this.gap.indexOf(PROMPT_START, complaint)
    if (prompt <= 0) return
    const text = withoutOpenLine(this.gap.slice(complaint, prompt))
    this.enter('submitted', this.gapStart + complaint, complaint)
    this.refuse(text)
    this.wait()
  }
  /**
   * Called when a new prompt appears although no command has run. Either the shell waits for more of the line, or it has refused
   * the line and printed why, as bash does for an unknown "!word". It may also want the line to be checked, in which it has
   * replaced a "!word".
   */
  private readNextPrompt(): void {
    const at = this.gap.indexOf(PASTES_ON)
    const text = this.gap.slice(0, at)
    if (hasVisibleText(text) && !text.endsWith('\n')) return this.cancelUnfinished()
    // The text may also be the line itself, in which bash has replaced a "!word". Only the prompt after it tells which.
    const drawn = this.gap.slice(at)
    if (!drawn.includes(PROMPT_START)) return hasVisibleText(drawn) ? this.cancelUnfinished() : undefined
    this.refuse(text)
    this.wait()
    this.askLine()
  }
  private wait(): void {
    this.enter('waiting', this.offset)
    this.submitted = null
    this.list.changeShell({ atPrompt: true })
  }

  /** True once the shell has reacted to the submitted line. On a busy machine, even showing the line takes time. */
  get hasAnswered(): boolean {
    return this.phase !== 'submitted' || this.gap !== ''
  }
  /**
   * Cancels a line of which the shell wants more. The composer can't show that state, and the next command would be taken for the
   * rest of the line.
   */
  cancelUnfinished(line = this.submitted): void {
    const text = this.submitted
    if (
      text === null ||
      text !== line ||
      this.isAccepted ||
      (this.phase !== 'submitted' && this.phase !== 'taken')
    )
      return
    this.submitted = null
    this.returnToComposer(text)
  }
  /** Cancels the line in the shell, and puts its text back into the composer. */
  private returnToComposer(text: string): void {
    this.enter('cancelled', this.offset)
    this.list.changeShell({ unfinished: { text, at: this.offset }, typedAhead: null })
    this.events.unfinished?.(text)
  }

  private takeMark({ letter, rest }: ShellMark, start: number, end: number): void {
    if (!this.list.shell.sawMarks) this.list.changeShell({ sawMarks: true })
    if (letter === 'E' || letter === 'e') {
      this.isAccepted = true
      // The shell takes the line from its history. If it wasn't kept there, the shell reports an older line. So the submitted
      // text is used instead.
      const reported = unescapeMarkText(rest)
      const isAsWritten =
        letter === 'e' || (this.submitted !== null && isSameCommand(this.submitted, reported))
      this.command = (isAsWritten && (this.submitted ?? this.keys.firstLine)) || reported
    } else if (letter === 'C') this.begin(rest, end)
    else if (letter === 'D') this.end(Number(rest.split(';')[0]), readTime(rest), start, end)
    else if (letter === 'P') {
      this.shellName = /^OrvoShell=(\w+)/.exec(rest)?.[1] ?? ''
      this.noteJobs(/;OrvoJobs=(.*)/.exec(rest)?.[1] ?? '')
      this.prepare(start, end)
    } else if (letter === 'L' && this.phase === 'waiting') this.takeLine(unescapeMarkText(rest), start)
    else if (letter === 'L' && this.phase === 'cancelled') this.wait()
  }
  /**
   * Called when the shell reports the text at its prompt. The typed keys alone don't tell it, for example after a word was
   * completed.
   */
  private takeLine(text: string, at: number): void {
    if (this.keys.isAsked) this.cutUnread(toBytes(text))
    const whole = this.keys.takeLine(text)
    if (whole !== null) return this.returnToComposer(whole)
    const { line } = this.keys
    if (line !== null) this.list.changeShell({ typedAhead: { text: line, at, isWhole: true } })
  }
  private noteJobs(told: string): void {
    // Jobs that the shell has before its first prompt come from start-up files, and not from a command.
    const command = this.phase === 'starting' ? '' : this.command
    this.jobs = (told.match(/\d+/g) ?? []).map(
      id => this.jobs.find(({ pid }) => pid === Number(id)) ?? { pid: Number(id), command },
    )
  }
  private begin(rest: string, at: number): void {
    const cwd = unescapeMarkText(/OrvoCwd=([^;]*)/.exec(rest)?.[1] ?? '')
    this.dropUnprompted()
    const running = this.list.last
    const unread = this.keys.findAhead(this.command)
    if (unread !== null && running?.status !== 'running') this.cutUnread(unread)
    if (running?.status === 'running') {
      // If several commands are pasted together, bash reports only the end of the last one. So they share a block.
      running.command += `\n${this.command}`
      this.list.note(running)
    } else {
      const block = this.list.add({
        status: 'running',
        command: this.command,
        cwd,
        outputStart: at,
        outputEnd: null,
        startedAt: readTime(rest),
        ...this.size,
        origin:
          this.submitted !== null ? 'composer' : unread !== null || this.keys.isTyped ? 'typed' : 'other',
      })
      this.events.begun?.(block, block.origin)
      this.tail = ''
      this.isScreenTaken = false
    }
    this.submitted = null
    this.keys.dropLine()
    this.enter('running', at)
    this.list.changeShell({ atPrompt: false, bracketedPaste: false, typedAhead: null, isNew: false })
  }
  private end(exitCode: number | null, endedAt: number | null, at: number, behind = at): void {
    const block = this.list.last
    if (block?.status !== 'running') return
    const text = this.tail.slice(-(at - block.outputStart) || this.tail.length)
    block.outputEnd = at - (text.length - withoutOpenLine(text).length)
    block.exitCode = exitCode
    block.endedAt = endedAt
    block.status =
      exitCode === 0 ? 'done' : exitCode === null || isInterrupted(exitCode) ? 'interrupted' : 'failed'
    // Counts the last line even if it has no line break.
    const last = withoutOpenLine(text)
    this.tail = last
    this.keys.noteEnd()
    if (endsInLine(last)) block.lineCount++
    this.list.note(block)
    const { origin } = block
    const isShort = block.outputEnd - block.outputStart < MAX_CLEARING
    if (isShort && beginsEmptied(last)) {
      this.list.removeUpTo(this.list.length - Number(hasVisibleText(last)))
      this.events.cleared?.(block.outputStart)
    }
    this.enter('hooks', behind)
    this.events.ended?.(block, origin)
  }
  private prepare(start: number, end: number): void {
    if (this.phase === 'running') this.end(null, null, start)
    const text = this.readHooks()
    if (this.phase === 'taken') {
      const isFollowed = text.endsWith(this.hookText)
      this.refuse(isFollowed ? withoutOpenLine(text.slice(0, text.length - this.hookText.length)) : text)
    } else if (this.phase === 'starting' || this.phase === 'hooks') {
      const known = this.phase === 'starting' ? this.greeting : visibleText(this.hookText)
      const shown = visibleText(text)
      if (!known.endsWith(shown)) this.addPrinted(text, this.gapStart)
      if (this.phase === 'starting') this.greeting = shown.slice(0, MAX_GREETING)
      this.hookText = text
    }
    this.keys.beginPrompt(this.phase === 'waiting')
    this.promptAt = end
    this.enter('ready', end)
    this.list.changeShell({ atPrompt: false })
  }
  /** Adds a block for a line that the shell refuses to run, with the shell's message about it. */
  private refuse(text: string): void {
    const block = this.addPrinted(text, this.gapStart)
    if (!block) return
    block.command = this.submitted ?? ''
    if (this.submitted !== null) block.origin = 'composer'
    block.status = 'failed'
    block.startedAt = block.endedAt = Date.now()
    if (block.command) this.events.ended?.(block, block.origin)
  }

  private addPrinted(text: string, at: number): TrackedBlock | null {
    if (!hasVisibleText(text)) return null
    const blank = countBlank(text)
    const outputEnd = at + text.length
    const shown = this.unprompted
    this.unprompted = null
    const block =
      shown ?? this.list.add({ ...noCommand(), status: 'done', outputStart: at + blank, outputEnd })
    if (shown) Object.assign(shown, { status: 'done', outputEnd })
    block.lineCount = text.slice(blank).trimEnd().split('\n').length
    this.list.note(block)
    return block
  }

  /** Notes that the composer has sent a complete line to the shell. The shell had no other text at its prompt. */
  submit(text: string): void {
    if (this.phase !== 'waiting') return
    this.submitted = text
    this.isAccepted = false
    this.keys.forget()
    this.enter('submitted', this.offset)
    this.list.changeShell({ atPrompt: false, typedAhead: null })
  }
  /** Notes that keys were sent to the shell. Its next output shows these keys, or a list of completions. */
  noteTyping(data: string): void {
    this.keys.note(data, this.phase === 'waiting')
    if (this.phase === 'waiting') this.noteTypedAhead()
  }
  noteResize(size: { cols: number; rows: number }): void {
    this.size = size
    const { running } = this.list
    if (!running) return
    running.cols = Math.max(size.cols, running.cols ?? 0)
    running.rows = Math.max(size.rows, running.rows ?? 0)
  }

  finish(exitCode: number | null): void {
    if (this.phase === 'running') this.end(exitCode, Date.now(), this.offset)
    else if (this.unprompted) this.addPrinted(this.readHooks(), this.gapStart)
    this.jobs = []
    this.enter('starting', this.offset)
    this.list.changeShell({ atPrompt: false, bracketedPaste: false, isNew: true })
  }

  store(): StoredBlocks {
    return { blocks: this.list.store(), endOffset: this.offset, greeting: this.greeting }
  }
  /** Called when the output's stream is replaced (see `BlockList.move`). */
  move(from: number, length: number, keepsAll = false): void {
    this.list.move(from, length, keepsAll)
    this.offset = this.gapStart = length
    this.gap = ''
  }
  clear(): void {
    this.list.removeUpTo(this.list.length - Number(this.list.running !== null))
  }
  /** Restores the blocks after a restart. `newEndOffset` is where the stored output ends in the new stream. */
  restore(stored: StoredBlocks, newEndOffset: number): void {
    this.list.restore(stored.blocks, stored.endOffset)
    this.list.changeShell({ isNew: true })
    this.greeting = stored.greeting ?? ''
    this.move(stored.endOffset - newEndOffset, newEndOffset)
  }
}
