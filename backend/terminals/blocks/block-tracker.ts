import { randomUUID } from 'node:crypto'
import type {
  BlockStreamPatch,
  BlockStreamSnapshot,
  ShellState,
  TerminalBlock,
} from '@shared/contract/terminals.ts'
import { TELL_LINE } from '@shared/terminals/blocks/prompt-submission.ts'
import { isInterrupted } from '@shared/terminals/terminal-status.ts'
import { type ShellMark, unescapeMarkText } from '../shell-marks.ts'
import type { CommandOrigin } from './shell-command-run.ts'
import {
  beginsEmptied,
  findCutSequence,
  findEchoed,
  findPrintedLines,
  findPrompt,
  hasVisibleText,
  visibleText,
  withoutOpenLine,
  withoutUnreadKeys,
} from './printed-text.ts'

/** Drawing a prompt takes less than this. Later output comes from another program. */
const DRAWING_MS = 60
const MAX_BLOCKS = 2000
const MAX_STORED = 500
/** Output without a command is split into blocks of this size, because views redraw such a block whenever it grows. */
const MAX_PIECE = 64 * 1024
/** If more text than this is printed between two commands, only its end is examined. */
const MAX_GAP = 256 * 1024
/** If a command clears the terminal and prints no more than this, the blocks of earlier commands are removed. */
const MAX_CLEARING = 1024
/** Size of the part at the end of a command's output that is searched for an open line and a cleared screen. */
const TAIL = 4096
/** Number of keys to remember that a running program may not have read. */
const MAX_TYPED = 1000
const MAX_GREETING = 4096
const LINE_FEED = 10
const ESCAPE = 27
const SCREEN_TAKEN = '\x1b[?1049h'
const SCREEN_LEFT = '\x1b[?1049l'
const PASTES_ON = '\x1b[?2004h'
const PASTES_OFF = '\x1b[?2004l'
// eslint-disable-next-line no-control-regex
const PASTED = /\x1b\[200~([^]*?)\x1b\[201~/
// eslint-disable-next-line no-control-regex
const PASTE_BORDER = /\x1b\[20[01]~/g
/** A key that types no character, or a report of the mouse. */
// eslint-disable-next-line no-control-regex
const OTHER_KEY = /\x1b(?:\[[\d;<?]*[ -/]*[@-~]|O.|[^])?/g
/** Shell commands that read a line with the shell's own line editor. */
const ASKS = /\b(?:read|vared)\b/
const PROMPT_START = '\x1b]633;A'
const PROMPT_END = '\x1b]633;B'

/**
 * State of the shell: it starts, runs a command, runs its hooks before the prompt, is about to draw the prompt, waits at the
 * prompt, was sent a line, has accepted that line, or was told to drop it.
 */
type Phase = 'starting' | 'running' | 'hooks' | 'ready' | 'waiting' | 'submitted' | 'taken' | 'cancelled'

interface TrackedBlock extends TerminalBlock {
  changedAt: number
  origin: CommandOrigin
}
export interface StoredBlocks {
  blocks: TerminalBlock[]
  /** End of the output when the blocks were stored. */
  endOffset: number
  /** Text that the shell printed before its first prompt. */
  greeting?: string
}
export interface BlockTrackerEvents {
  /** A command has started. `command` is exactly the line that was submitted. */
  begun?: (block: TerminalBlock, origin: CommandOrigin) => void
  ended?: (block: TerminalBlock, origin: CommandOrigin) => void
  /** The shell waits for the rest of a line, which the composer can't show. The line must be cancelled. */
  unfinished?: (text: string) => void
}

/** The first 13 digits are milliseconds, even if the shell reports microseconds. */
function readTime(rest: string): number | null {
  const digits = /OrvoTime=(\d{13})/.exec(rest)?.[1]
  return digits ? Number(digits) : null
}

/**
 * Divides a shell's output into blocks, one for each command, by the shell's marks and the text between them. Output that
 * belongs to no command gets blocks of its own, so that none is left out.
 */
export class BlockTracker {
  private blocks: TrackedBlock[] = []
  private size = { cols: 80, rows: 24 }
  private removed: { id: string; at: number }[] = []
  private revision = 0
  private shellChangedAt = 0
  private shell: ShellState = { sawMarks: false, atPrompt: false, bracketedPaste: false, unfinished: null }

  private phase: Phase = 'starting'
  private offset = 0
  /** Output since the last change of `phase`, and its offset in the stream. */
  private gap = ''
  private gapStart = 0
  /** Output of hooks before the last prompt. A theme prints the same each time, so repetitions make no block. */
  private hookText = ''
  /** Text before the shell's first prompt. The next shell prints the same, which then makes no block. */
  private greeting = ''
  private tail = ''
  private isScreenTaken = false
  private drawnAt = -Infinity
  private submitted: string | null = null
  /** The shell has reported the line that it is about to run. */
  private isAccepted = false
  private command = ''
  /** Keys were typed at the prompt, so the output that follows is their echo. */
  private isTyped = false
  /** Keys that a running command may not have read. Like `added`, with one character per byte. */
  private typed = ''
  /** `typed` as the terminal had echoed it when the last command ended. */
  private typedBeforeEnd = ''
  /** Keys typed at the prompt. */
  private added = ''
  /** False after keys that change the line in an unknown way, such as Tab. */
  private isTypingKnown = true
  /** The part of `typed` that the shell shows at its prompt, and the offset where that prompt began. */
  private echoed = ''
  private promptAt = 0
  /** Block that grows while a program prints at the prompt. */
  private piece: TrackedBlock | null = null

  constructor(private readonly events: BlockTrackerEvents = {}) {}

  get running(): TerminalBlock | null {
    const last = this.blocks.at(-1)
    return last?.status === 'running' ? last : null
  }
  get hasRunCommands(): boolean {
    return this.blocks.some(({ command }) => command)
  }
  /** A command is running, but something waits for a line as a shell does. It may be a shell without our marks. */
  get seemsReady(): boolean {
    const isAsking = ASKS.test(this.running?.command ?? '')
    return this.phase === 'running' && this.shell.bracketedPaste && !isAsking
  }
  /** End of the last output that belongs to a block. */
  get shownUpTo(): number {
    return this.blocks.at(-1)?.outputEnd ?? 0
  }
  get currentRevision(): number {
    return this.revision
  }

  /** Reads output and the marks in it. `now` is in milliseconds of any clock. */
  take(bytes: Buffer, marks: readonly ShellMark[], now: number): void {
    const base = this.offset
    let from = 0
    for (const mark of marks) {
      // The beginning of a mark may have come with the previous chunk.
      const start = Math.max(from, mark.start)
      if (start > from) this.read(bytes.subarray(from, start), base + from, now)
      this.offset = base + start
      this.takeMark(mark, base + start, base + mark.end)
      this.drawnAt = now
      from = mark.end
    }
    if (from < bytes.length) this.read(bytes.subarray(from), base + from, now)
    this.offset = base + bytes.length
  }

  private read(bytes: Buffer, at: number, now: number): void {
    this.offset = at + bytes.length
    if (this.phase === 'running') return this.readOutput(bytes)
    const text = bytes.toString('latin1')
    const before = this.gap.length
    this.gap += text
    // An escape sequence may be divided between two chunks.
    const fresh = Math.max(0, before - 16)
    this.followPastes(this.gap.slice(fresh))
    if (this.phase === 'ready') this.awaitPrompt(now)
    else if (this.phase === 'waiting') this.readAtPrompt(text, at, now)
    else if (this.phase === 'submitted') {
      const taken = this.gap.indexOf(PASTES_OFF, fresh)
      if (taken >= 0)
        this.enter('taken', this.gapStart + taken + PASTES_OFF.length, taken + PASTES_OFF.length)
      else this.readComplaint(now)
    } else if (this.phase === 'cancelled' && this.gap.includes(PROMPT_START)) this.wait(now)
    if (this.phase === 'taken' && this.gap.includes(PASTES_ON)) this.readNextPrompt(now)
    if (this.gap.length > MAX_GAP) {
      this.gapStart += this.gap.length - TAIL
      this.gap = this.gap.slice(-TAIL)
    }
  }
  private enter(phase: Phase, gapStart: number, cut = this.gap.length): void {
    this.phase = phase
    this.gapStart = gapStart
    this.gap = this.gap.slice(cut)
  }

  private readOutput(bytes: Buffer): void {
    const block = this.blocks.at(-1)!
    block.lineCount += this.countLines(bytes)
    const text = bytes.toString('latin1', Math.max(0, bytes.length - TAIL))
    this.tail = (this.tail + text).slice(-TAIL)
    if (bytes.includes(ESCAPE)) this.followPastes(this.tail.slice(-text.length - 16))
  }
  /** Lines of a full-screen program don't count, because they disappear when it ends. */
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
    if (on !== off) this.changeShell({ bracketedPaste: on > off })
  }

  /** Between its mark and the prompt, a shell may print messages about its jobs. */
  private awaitPrompt(now: number): void {
    const begins = findPrompt(this.gap)
    if (begins < 0) return
    this.addPrinted(withoutUnreadKeys(this.gap.slice(0, begins), this.typed), this.gapStart)
    this.enter('waiting', this.gapStart + begins, begins)
    this.drawnAt = now
    this.noteReady()
    this.noteTypedAhead()
    this.readAroundPrompt()
  }
  /** Finds lines of a background job while a prompt is drawn, and messages about jobs after which zsh redraws the prompt. */
  private readAroundPrompt(): void {
    // The echo of these keys is there, too.
    if (this.isTyped || this.typed || this.piece) return
    const { gap, gapStart } = this
    for (let start = 0; start < gap.length;) {
      const end = gap.indexOf(PROMPT_END, start)
      const begins = gap.slice(start, end < 0 ? undefined : end).indexOf(PROMPT_START)
      const isOpen = begins < 0 && end < 0
      // When bash redraws a prompt of several lines, it draws only the last one. The first time, it draws all of them.
      const to = begins >= 0 ? start + begins : !start ? 0 : isOpen ? gap.length : end
      const found = findPrintedLines(gap.slice(start, to))
      if (found) {
        const from = Math.max(start + found.from, this.shownUpTo - gapStart)
        const piece = this.addPrinted(gap.slice(from, start + found.to), gapStart + from)
        if (isOpen) this.piece = piece
      }
      if (end < 0) return
      start = end + PROMPT_END.length + 1
    }
  }
  private noteReady(): void {
    if (!this.shell.atPrompt && (this.gap.includes(PROMPT_END) || this.shell.bracketedPaste))
      this.changeShell({ atPrompt: true })
  }
  private noteTypedAhead(): void {
    const end = this.typed ? this.gap.lastIndexOf(PROMPT_END) : -1
    const shown = end < 0 ? '' : this.gap.slice(end)
    const found = findEchoed(this.typed, shown)
    if (found.length > this.echoed.length) {
      if (!this.added) this.cutUnread(found.slice(0, found.length - this.echoed.length))
      this.echoed = found
    }
    // The shell runs a complete line at once.
    if (this.added.includes('\r')) return
    const text = Buffer.from(this.echoed + this.added, 'latin1').toString()
    if ((this.shell.typedAhead?.text ?? '') !== text)
      this.changeShell({ typedAhead: text ? { text, at: this.promptAt } : null })
  }
  /** Removes the echo of keys from the last command's output. They are at the prompt now, so the command hasn't read them. */
  private cutUnread(keys: string): void {
    const block = this.blocks.at(-1)
    let shown = keys
    // Keys typed after the command's end aren't in its output.
    while (!this.tail.endsWith(shown) || !this.typedBeforeEnd.endsWith(shown)) shown = shown.slice(0, -1)
    if (!block?.command || block.outputEnd === null || !shown) return
    const hasOpenLine = () => hasVisibleText(this.tail.slice(this.tail.lastIndexOf('\n') + 1))
    const before = Number(hasOpenLine())
    this.tail = this.tail.slice(0, -shown.length)
    block.outputEnd -= shown.length
    block.lineCount += Number(hasOpenLine()) - before - (shown.split('\n').length - 1)
    this.note(block)
  }
  private forgetTyping(): void {
    this.typed = this.added = this.echoed = ''
  }
  private readAtPrompt(text: string, at: number, now: number): void {
    this.noteReady()
    const { echoed } = this
    this.noteTypedAhead()
    const drawnAgain = findPrompt(text)
    // A busy shell may take long to show what was typed before its prompt.
    const isEcho = this.echoed !== echoed || (this.typed !== '' && this.typed.includes(visibleText(text)))
    if (this.isTyped || isEcho || (!this.piece && now - this.drawnAt < DRAWING_MS)) {
      if (drawnAgain >= 0) this.noteDrawn(now)
      return this.readAroundPrompt()
    }
    let own = drawnAgain < 0 ? text : text.slice(0, drawnAgain)
    const before = this.gap.slice(0, -text.length)
    // fish prints its mode before the prompt, and a theme may take long to print the rest.
    const isUnfinished = !before.includes(PROMPT_END)
    if (isUnfinished && drawnAgain >= 0) own = own.slice(0, own.lastIndexOf('\n') + 1)
    const cut = this.piece ? '' : findCutSequence(before.slice(-TAIL))
    const isMore = this.piece && own.includes('\n')
    if (isMore || hasVisibleText(cut + own)) this.extendPiece(cut + own, at - cut.length)
    if (drawnAgain >= 0) this.noteDrawn(now)
  }
  private noteDrawn(now: number): void {
    this.drawnAt = now
    this.piece = null
  }
  private extendPiece(text: string, at: number): void {
    if (!text) return
    if (!this.piece) return void (this.piece = this.addPrinted(text, at))
    this.piece.outputEnd = at + text.length
    this.piece.lineCount += text.split('\n').length - 1
    this.note(this.piece)
    if (this.piece.outputEnd - this.piece.outputStart > MAX_PIECE) this.piece = null
  }

  /** fish doesn't accept a line with a mistake. It prints the error and draws its prompt again, with the line in it. */
  private readComplaint(now: number): void {
    const complaint = this.gap.indexOf('\nfish: ') + 1
    const prompt = complaint && this.gap.indexOf(PROMPT_START, complaint)
    if (prompt <= 0) return
    const text = withoutOpenLine(this.gap.slice(complaint, prompt))
    this.enter('submitted', this.gapStart + complaint, complaint)
    this.refuse(text)
    this.wait(now)
  }
  /** The shell waits for more of the line, or has printed why it refuses the line, as bash does for an unknown "!word". */
  private readNextPrompt(now: number): void {
    const text = this.gap.slice(0, this.gap.indexOf(PASTES_ON))
    if (!hasVisibleText(text) || !text.endsWith('\n')) return this.cancelUnfinished()
    this.refuse(text)
    this.wait(now)
  }
  private wait(now: number): void {
    this.enter('waiting', this.offset)
    this.submitted = null
    this.drawnAt = now
    this.changeShell({ atPrompt: true })
  }

  /** Whether the shell has reacted to the submitted line. On a busy machine, even the line's echo takes time. */
  get hasAnswered(): boolean {
    return this.phase !== 'submitted' || this.gap !== ''
  }
  /** Cancels a line of which the shell wants more. The composer can't show that, and the next command would continue the line. */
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
  /** Cancels the line in the shell and returns it to the composer. */
  private returnToComposer(text: string): void {
    this.enter('cancelled', this.offset)
    this.changeShell({ unfinished: { text, at: this.offset }, typedAhead: null })
    this.events.unfinished?.(text)
  }

  private get firstTypedLine(): string {
    return this.isTypingKnown ? Buffer.from(this.added.split('\r')[0]!, 'latin1').toString() : ''
  }
  private takeMark({ letter, rest }: ShellMark, start: number, end: number): void {
    if (!this.shell.sawMarks) this.changeShell({ sawMarks: true })
    if (letter === 'E' || letter === 'e') {
      this.isAccepted = true
      // If the history didn't keep the line, the shell reports the previous one.
      const isUncertain = letter === 'e' || this.submitted?.trim() === unescapeMarkText(rest).trim()
      this.command = (isUncertain && (this.submitted ?? this.firstTypedLine)) || unescapeMarkText(rest)
    } else if (letter === 'C') this.begin(rest, end)
    else if (letter === 'D') this.end(Number(rest.split(';')[0]), readTime(rest), start, end)
    else if (letter === 'P') this.prepare(start, end)
    else if (letter === 'L' && this.phase === 'waiting') this.takeLine(unescapeMarkText(rest), start)
  }
  /** The shell reports the line at its prompt. The typed keys don't tell all of it, such as a completed word. */
  private takeLine(text: string, at: number): void {
    const before = Buffer.from(this.added.slice(0, this.added.lastIndexOf('\r') + 1), 'latin1').toString()
    this.forgetTyping()
    const [first = '', ...others] = before.trimStart().split('\r')
    // Of a command with several lines, bash and zsh report only the last one, and would add the next command to it.
    if (first && this.isTypingKnown && !text.startsWith(first))
      return this.returnToComposer([first, ...others].join('\n') + text)
    this.added = Buffer.from(text).toString('latin1')
    this.changeShell({ typedAhead: { text, at, isWhole: true } })
  }
  private begin(rest: string, at: number): void {
    const cwd = unescapeMarkText(/OrvoCwd=([^;]*)/.exec(rest)?.[1] ?? '')
    const running = this.blocks.at(-1)
    this.piece = null
    const line = `${Buffer.from(this.command).toString('latin1')}\r`
    // The last program may have read the keys before this line, such as those that ended the program.
    const lineAt = this.added ? -1 : this.typed.indexOf(line)
    const isTypedAhead = lineAt >= 0
    if (isTypedAhead) this.typed = this.typed.slice(lineAt)
    const unread = this.typed.slice(0, this.typed.length - this.echoed.length)
    if (isTypedAhead && running?.status !== 'running') this.cutUnread(unread.replaceAll('\r', '\r\n'))
    if (running?.status === 'running') {
      // Of several commands in one paste, bash reports only the end of the last one. So they share a block.
      running.command += `\n${this.command}`
      this.note(running)
    } else {
      const block = this.add({
        status: 'running',
        command: this.command,
        cwd,
        outputStart: at,
        outputEnd: null,
        startedAt: readTime(rest),
        ...this.size,
        origin: this.submitted !== null ? 'composer' : isTypedAhead || this.isTyped ? 'typed' : 'other',
      })
      this.events.begun?.({ ...block, command: this.submitted ?? block.command }, block.origin)
      this.tail = ''
      this.isScreenTaken = false
    }
    this.submitted = null
    // The shell runs the first line that was typed ahead, and hasn't read the others yet.
    const keys = this.typed + this.added
    this.forgetTyping()
    if (keys.includes('\r')) this.typed = keys.slice(keys.indexOf('\r') + 1)
    this.enter('running', at)
    this.changeShell({ atPrompt: false, typedAhead: null })
  }
  private end(exitCode: number | null, endedAt: number | null, at: number, behind = at): void {
    const block = this.blocks.at(-1)
    if (block?.status !== 'running') return
    const text = this.tail.slice(-(at - block.outputStart) || this.tail.length)
    block.outputEnd = at - (text.length - withoutOpenLine(text).length)
    block.exitCode = exitCode
    block.endedAt = endedAt
    block.status =
      exitCode === 0 ? 'done' : exitCode === null || isInterrupted(exitCode) ? 'interrupted' : 'failed'
    // A last line without a line break counts, too.
    const last = withoutOpenLine(text)
    this.tail = last
    this.typedBeforeEnd = this.typed.replaceAll('\r', '\r\n')
    if (hasVisibleText(last.slice(last.lastIndexOf('\n') + 1))) block.lineCount++
    this.note(block)
    const { origin } = block
    const isShort = block.outputEnd - block.outputStart < MAX_CLEARING
    if (isShort && beginsEmptied(last)) this.removeUpTo(this.blocks.length - Number(hasVisibleText(last)))
    this.enter('hooks', behind)
    this.events.ended?.(block, origin)
  }
  private prepare(start: number, end: number): void {
    if (this.phase === 'running') this.end(null, null, start)
    const text = withoutUnreadKeys(withoutOpenLine(this.gap), this.typed, !this.isTypingKnown)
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
    this.submitted = this.piece = null
    this.isTyped = false
    this.isTypingKnown = true
    // Forget lines that the shell neither ran nor kept, such as one with a mistake.
    if (this.phase === 'waiting') this.added = this.added.slice(this.added.lastIndexOf('\r') + 1)
    this.promptAt = end
    this.enter('ready', end)
    this.changeShell({ atPrompt: false })
  }
  /** Adds a block for a line that the shell doesn't run, with the shell's message about it. */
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
    const blank = /^(?:\r|\n)*/.exec(text)![0].length
    const block = this.add({
      status: 'done',
      command: '',
      cwd: '',
      outputStart: at + blank,
      outputEnd: at + text.length,
      startedAt: Date.now(),
      origin: 'other',
    })
    block.lineCount = text.slice(blank).trimEnd().split('\n').length
    return block
  }
  private add(
    block: Pick<
      TrackedBlock,
      'status' | 'command' | 'cwd' | 'outputStart' | 'outputEnd' | 'startedAt' | 'rows' | 'cols' | 'origin'
    >,
  ): TrackedBlock {
    const { outputStart: retainedStart } = block
    const added = { ...block, id: randomUUID(), retainedStart, endedAt: null, exitCode: null, lineCount: 0 }
    const tracked: TrackedBlock = { ...added, changedAt: 0 }
    this.blocks.push(tracked)
    this.note(tracked)
    if (this.blocks.length > MAX_BLOCKS) this.removeUpTo(this.blocks.length - MAX_BLOCKS)
    return tracked
  }
  private note(block: TrackedBlock): void {
    block.changedAt = ++this.revision
  }
  private removeUpTo(count: number): void {
    const at = ++this.revision
    for (const { id } of this.blocks.splice(0, count)) this.removed.push({ id, at })
    if (this.removed.length > MAX_BLOCKS) this.removed = this.removed.slice(-MAX_BLOCKS)
  }
  private changeShell(change: Partial<ShellState>): void {
    const next = { ...this.shell, ...change }
    const isSame = (Object.keys(change) as (keyof ShellState)[]).every(key => next[key] === this.shell[key])
    if (isSame) return
    this.shell = next
    this.shellChangedAt = ++this.revision
  }

  /** The composer has sent a complete line to the shell, which had no other text at its prompt. */
  submit(text: string): void {
    if (this.phase !== 'waiting') return
    this.submitted = text
    this.isAccepted = false
    this.forgetTyping()
    this.piece = null
    this.enter('submitted', this.offset)
    this.changeShell({ atPrompt: false, typedAhead: null })
  }
  /** Keys were sent to the shell. Its next output is their echo, or a list of completions. */
  noteTyping(data: string): void {
    this.isTyped = true
    const line = this.phase === 'waiting' ? 'added' : 'typed'
    for (const [index, part] of data.replace(TELL_LINE, '').split(PASTED).entries()) {
      if (index % 2) {
        // Pasted lines stay at the prompt together, and none of them is run.
        this[line] += Buffer.from(part.replace(/\r\n?/g, '\n')).toString('latin1')
        continue
      }
      const keys = part.replace(PASTE_BORDER, '').replace(OTHER_KEY, '\x1b')
      for (const letter of Buffer.from(keys).toString('latin1')) {
        if (letter === '\r') this[line] += letter
        else if (letter < ' ') {
          this.forgetTyping()
          this.isTypingKnown = false
        } else if (letter === '\x7f') this[line] = this[line].slice(0, -1)
        else this[line] += letter
      }
    }
    this.typed = this.typed.slice(-MAX_TYPED)
    if (this.phase === 'waiting') this.noteTypedAhead()
  }
  /** The shell will redraw its prompt for the new width. */
  noteResize(now: number, size: { cols: number; rows: number }): void {
    this.drawnAt = now
    this.size = size
    const { running } = this
    if (!running) return
    running.cols = Math.max(size.cols, running.cols ?? 0)
    running.rows = Math.max(size.rows, running.rows ?? 0)
  }

  finish(exitCode: number | null): void {
    if (this.phase === 'running') this.end(exitCode, Date.now(), this.offset)
    this.enter('starting', this.offset)
    this.changeShell({ atPrompt: false, bracketedPaste: false })
  }

  snapshot(epoch: number, keptFrom: number): BlockStreamSnapshot {
    return {
      epoch,
      revision: this.revision,
      blocks: this.blocks.map(block => describe(block, keptFrom)),
      shell: this.shell,
    }
  }
  /** Changes since a revision; null if there are none. */
  patchSince(fromRevision: number, keptFrom: number): BlockStreamPatch | null {
    const { revision } = this
    if (revision <= fromRevision) return null
    const upserts = this.blocks.filter(({ changedAt }) => changedAt > fromRevision)
    const removed = this.removed.filter(({ at }) => at > fromRevision)
    return {
      fromRevision,
      revision,
      ...(removed.length && { removed: removed.map(({ id }) => id) }),
      ...(upserts.length && { upserts: upserts.map(block => describe(block, keptFrom)) }),
      ...(this.shellChangedAt > fromRevision && { shell: this.shell }),
    }
  }
  find(id: string): TerminalBlock | undefined {
    return this.blocks.find(block => block.id === id)
  }

  /** Omits older blocks, which wouldn't be shown after a restart anyway. */
  store(): StoredBlocks {
    const blocks = this.blocks.slice(-MAX_STORED).map(block => describe(block, 0))
    return { blocks, endOffset: this.offset, greeting: this.greeting }
  }
  /** A new stream begins with `length` bytes of the old one, from its offset `from` on. Blocks of earlier output are removed. */
  move(from: number, length: number): void {
    const isKept = ({ outputStart, outputEnd }: TrackedBlock) =>
      outputEnd === null || (outputStart >= from && outputStart < from + length) || outputEnd > from
    const kept = this.blocks.filter(isKept)
    const gone = this.blocks.filter(block => !isKept(block))
    this.blocks = gone
    this.removeUpTo(gone.length)
    this.blocks = kept
    for (const block of kept) {
      block.outputStart = Math.max(0, block.outputStart - from)
      if (block.outputEnd !== null) block.outputEnd = Math.min(length, block.outputEnd - from)
      this.note(block)
    }
    this.offset = this.gapStart = length
    this.gap = ''
  }
  clear(): void {
    const isRunning = this.blocks.at(-1)?.status === 'running'
    this.removeUpTo(this.blocks.length - Number(isRunning))
    this.piece = null
  }
  /** `endOffset`: where the stored output ends in the current stream. */
  restore(stored: StoredBlocks, endOffset: number): void {
    this.blocks = stored.blocks.map(block => ({ ...block, changedAt: 0, origin: 'other' }))
    const last = this.blocks.at(-1)
    if (last?.status === 'running') {
      last.status = 'interrupted'
      last.outputEnd = stored.endOffset
    }
    this.greeting = stored.greeting ?? ''
    this.move(stored.endOffset - endOffset, endOffset)
    // The new shell will probably make marks like the previous one.
    if (this.blocks.length) this.changeShell({ sawMarks: true })
  }
}

function describe({ changedAt: _, origin: __, ...block }: TrackedBlock, keptFrom: number): TerminalBlock {
  return { ...block, retainedStart: Math.max(block.outputStart, keptFrom) }
}
