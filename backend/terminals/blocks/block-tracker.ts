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

/** A prompt is drawn in less. What comes later is printed by something else. */
const DRAWING_MS = 60
const MAX_BLOCKS = 2000
const MAX_STORED = 500
/** What is printed without a command is cut into blocks of this size: such a block is drawn anew as it grows. */
const MAX_PIECE = 64 * 1024
/** More text than this between two commands is looked at only in part. */
const MAX_GAP = 256 * 1024
/** A command that empties the terminal and prints no more than this was run to do just that. */
const MAX_CLEARING = 1024
/** The end of a command's output, in which it may show an open line or an emptied screen. */
const TAIL = 4096
/** Of keys that a running program may not read. */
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
/** A key without a letter, or a report of the mouse. */
// eslint-disable-next-line no-control-regex
const OTHER_KEY = /\x1b(?:\[[\d;<?]*[ -/]*[@-~]|O.|[^])?/g
/** Built into shells, and asks for a line as they do. */
const ASKS = /\b(?:read|vared)\b/
const PROMPT_START = '\x1b]633;A'
const PROMPT_END = '\x1b]633;B'

/**
 * Where the shell stands: it starts, a command runs, its hooks run before the prompt, it is about to draw the prompt, it
 * waits there, a line was sent to it, it has taken the line, or it was told to forget it.
 */
type Phase = 'starting' | 'running' | 'hooks' | 'ready' | 'waiting' | 'submitted' | 'taken' | 'cancelled'

interface TrackedBlock extends TerminalBlock {
  changedAt: number
  origin: CommandOrigin
}
export interface StoredBlocks {
  blocks: TerminalBlock[]
  /** Where the output stood. */
  endOffset: number
  /** What the shell printed before its first prompt. */
  greeting?: string
}
export interface BlockTrackerEvents {
  /** A command runs, as it was written. */
  begun?: (block: TerminalBlock, origin: CommandOrigin) => void
  /** A command has ended. */
  ended?: (block: TerminalBlock, origin: CommandOrigin) => void
  /** The shell asks for the rest of a line, and nobody would see that. */
  unfinished?: (text: string) => void
}

/** The first 13 digits are milliseconds, whatever the shell counts in. */
function readTime(rest: string): number | null {
  const digits = /OrvoTime=(\d{13})/.exec(rest)?.[1]
  return digits ? Number(digits) : null
}

/**
 * Cuts a shell's output into its commands, by the marks in it and by what stands between them: nothing that was printed
 * may be left out.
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
  /** The output since the last border between two phases, and where that lies. */
  private gap = ''
  private gapStart = 0
  /** What hooks printed before the last prompt: a theme prints the same each time. */
  private hookText = ''
  /** The next shell begins with the same words, which say nothing new. */
  private greeting = ''
  private tail = ''
  private isScreenTaken = false
  private drawnAt = -Infinity
  private submitted: string | null = null
  /** The shell has told the line that it is about to run. */
  private isAccepted = false
  private command = ''
  /** Keys have been typed at the prompt itself: what follows is their echo. */
  private isTyped = false
  /** The keys that a running command may not have read, and those at the prompt behind it, as one letter a byte. */
  private typed = ''
  /** As the terminal has shown them when the last command ended. */
  private typedBeforeEnd = ''
  private added = ''
  /** Those keys tell all that was written since the prompt. */
  private isTypingKnown = true
  /** What the shell shows of the former, and where its prompt began. */
  private echoed = ''
  private promptAt = 0
  /** What grows while something prints at the prompt. */
  private piece: TrackedBlock | null = null

  constructor(private readonly events: BlockTrackerEvents = {}) {}

  get running(): TerminalBlock | null {
    const last = this.blocks.at(-1)
    return last?.status === 'running' ? last : null
  }
  get hasRunCommands(): boolean {
    return this.blocks.some(({ command }) => command)
  }
  /** A command runs, and yet something waits for a line as a shell does. */
  get seemsReady(): boolean {
    const isAsking = ASKS.test(this.running?.command ?? '')
    return this.phase === 'running' && this.shell.bracketedPaste && !isAsking
  }
  /** Where the last output ends that belongs to a block. */
  get shownUpTo(): number {
    return this.blocks.at(-1)?.outputEnd ?? 0
  }
  get currentRevision(): number {
    return this.revision
  }

  /** Output with the marks in it, in milliseconds of any clock. */
  take(bytes: Buffer, marks: readonly ShellMark[], now: number): void {
    const base = this.offset
    let from = 0
    for (const mark of marks) {
      // A mark may be cut off from its beginning.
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
    // A sequence may lie across two chunks.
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
  /** Those of a program that fills the screen are gone with it. */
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

  /** Between the mark and the prompt a shell tells of its jobs. */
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
  /** While a prompt is being drawn a job may print something, and zsh tell of one that has ended and draw the prompt again. */
  private readAroundPrompt(): void {
    // The terminal and the shell show those keys there.
    if (this.isTyped || this.typed || this.piece) return
    const { gap, gapStart } = this
    for (let start = 0; start < gap.length;) {
      const end = gap.indexOf(PROMPT_END, start)
      const begins = gap.slice(start, end < 0 ? undefined : end).indexOf(PROMPT_START)
      const isOpen = begins < 0 && end < 0
      // Of a prompt of several lines bash draws the last one alone, but never the first time.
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
    // A whole line is run at once.
    if (this.added.includes('\r')) return
    const text = Buffer.from(this.echoed + this.added, 'latin1').toString()
    if ((this.shell.typedAhead?.text ?? '') !== text)
      this.changeShell({ typedAhead: text ? { text, at: this.promptAt } : null })
  }
  /** The terminal itself shows keys as they come. As the shell has them now, they are nothing that the last command printed. */
  private cutUnread(keys: string): void {
    const block = this.blocks.at(-1)
    let shown = keys
    // Those typed since the command has ended stand behind its output.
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
    // A busy shell may take its time to show what was typed before its prompt.
    const isEcho = this.echoed !== echoed || (this.typed !== '' && this.typed.includes(visibleText(text)))
    if (this.isTyped || isEcho || (!this.piece && now - this.drawnAt < DRAWING_MS)) {
      if (drawnAgain >= 0) this.noteDrawn(now)
      return this.readAroundPrompt()
    }
    let own = drawnAgain < 0 ? text : text.slice(0, drawnAgain)
    const before = this.gap.slice(0, -text.length)
    // fish writes its mode in front of the prompt, which may take a theme long to make.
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

  /** fish never takes a line with a mistake: it says what is wrong and draws its prompt again, with the line in it. */
  private readComplaint(now: number): void {
    const complaint = this.gap.indexOf('\nfish: ') + 1
    const prompt = complaint && this.gap.indexOf(PROMPT_START, complaint)
    if (prompt <= 0) return
    const text = withoutOpenLine(this.gap.slice(complaint, prompt))
    this.enter('submitted', this.gapStart + complaint, complaint)
    this.refuse(text)
    this.wait(now)
  }
  /** The shell asks for more of the line, unless it has said why it doesn't take it, as bash does of an unknown "!word". */
  private readNextPrompt(now: number): void {
    const text = this.gap.slice(0, this.gap.indexOf(PASTES_ON))
    if (!hasVisibleText(text) || !text.endsWith('\n')) return this.takeBack()
    this.refuse(text)
    this.wait(now)
  }
  private wait(now: number): void {
    this.enter('waiting', this.offset)
    this.submitted = null
    this.drawnAt = now
    this.changeShell({ atPrompt: true })
  }

  /** A busy machine may let a shell wait before it even shows the line. */
  get hasAnswered(): boolean {
    return this.phase !== 'submitted' || this.gap !== ''
  }
  /** The shell waits for more of the line, which can't be seen: the next command would become a part of it. */
  takeBack(line = this.submitted): void {
    const text = this.submitted
    if (
      text === null ||
      text !== line ||
      this.isAccepted ||
      (this.phase !== 'submitted' && this.phase !== 'taken')
    )
      return
    this.submitted = null
    this.giveBack(text)
  }
  /** The shell gives up the line, and whoever writes goes on with it. */
  private giveBack(text: string): void {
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
      // The history may not have kept the line, and then the shell tells the one before.
      const isUncertain = letter === 'e' || this.submitted?.trim() === unescapeMarkText(rest).trim()
      this.command = (isUncertain && (this.submitted ?? this.firstTypedLine)) || unescapeMarkText(rest)
    } else if (letter === 'C') this.begin(rest, end)
    else if (letter === 'D') this.end(Number(rest.split(';')[0]), readTime(rest), start, end)
    else if (letter === 'P') this.prepare(start, end)
    else if (letter === 'L' && this.phase === 'waiting') this.takeLine(unescapeMarkText(rest), start)
  }
  /** What keys alone don't tell, such as a completed word. */
  private takeLine(text: string, at: number): void {
    const before = Buffer.from(this.added.slice(0, this.added.lastIndexOf('\r') + 1), 'latin1').toString()
    this.forgetTyping()
    const [first = '', ...others] = before.trimStart().split('\r')
    // bash and zsh tell the last line of a command that goes on over several, and would take the next one for more of it.
    if (first && this.isTypingKnown && !text.startsWith(first))
      return this.giveBack([first, ...others].join('\n') + text)
    this.added = Buffer.from(text).toString('latin1')
    this.changeShell({ typedAhead: { text, at, isWhole: true } })
  }
  private begin(rest: string, at: number): void {
    const cwd = unescapeMarkText(/OrvoCwd=([^;]*)/.exec(rest)?.[1] ?? '')
    const running = this.blocks.at(-1)
    this.piece = null
    const line = `${Buffer.from(this.command).toString('latin1')}\r`
    // The last program may have read the keys before this line, such as those that ended it.
    const lineAt = this.added ? -1 : this.typed.indexOf(line)
    const isTypedAhead = lineAt >= 0
    if (isTypedAhead) this.typed = this.typed.slice(lineAt)
    const unread = this.typed.slice(0, this.typed.length - this.echoed.length)
    if (isTypedAhead && running?.status !== 'running') this.cutUnread(unread.replaceAll('\r', '\r\n'))
    if (running?.status === 'running') {
      // Of several commands in one paste bash tells only the last one's end.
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
    // The shell runs the first line of what was typed ahead; the others still wait.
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
    // An open last line is a line.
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
    // What the shell neither ran nor kept, such as a line with a mistake.
    if (this.phase === 'waiting') this.added = this.added.slice(this.added.lastIndexOf('\r') + 1)
    this.promptAt = end
    this.enter('ready', end)
    this.changeShell({ atPrompt: false })
  }
  /** What the shell itself says to a line that it doesn't run, such as one with a mistake. */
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

  /** A whole line was sent to the shell, which had nothing else on its own. */
  submit(text: string): void {
    if (this.phase !== 'waiting') return
    this.submitted = text
    this.isAccepted = false
    this.forgetTyping()
    this.piece = null
    this.enter('submitted', this.offset)
    this.changeShell({ atPrompt: false, typedAhead: null })
  }
  /** Keys were sent to the shell: it will show them, and lists of what they could become. */
  noteTyping(data: string): void {
    this.isTyped = true
    const line = this.phase === 'waiting' ? 'added' : 'typed'
    for (const [index, part] of data.replace(TELL_LINE, '').split(PASTED).entries()) {
      if (index % 2) {
        // The lines of a paste stand at the prompt together, and none of them is run.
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
  /** The shell will draw its prompt again, for another width. */
  noteResize(now: number, size: { cols: number; rows: number }): void {
    this.drawnAt = now
    this.size = size
    const { running } = this
    if (!running) return
    running.cols = Math.max(size.cols, running.cols ?? 0)
    running.rows = Math.max(size.rows, running.rows ?? 0)
  }

  /** The shell has gone. */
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
  /** What has changed since a revision; null when nothing has. */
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

  /** Without what wouldn't be shown after a restart anyway. */
  store(): StoredBlocks {
    const blocks = this.blocks.slice(-MAX_STORED).map(block => describe(block, 0))
    return { blocks, endOffset: this.offset, greeting: this.greeting }
  }
  /** A new stream begins with a piece of the old one, from `from` there on. What lay before it is gone. */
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
  /** What was stored ends at `endOffset` in the output that is there now. */
  restore(stored: StoredBlocks, endOffset: number): void {
    this.blocks = stored.blocks.map(block => ({ ...block, changedAt: 0, origin: 'other' }))
    const last = this.blocks.at(-1)
    if (last?.status === 'running') {
      last.status = 'interrupted'
      last.outputEnd = stored.endOffset
    }
    this.greeting = stored.greeting ?? ''
    this.move(stored.endOffset - endOffset, endOffset)
    // The shell that comes will be like the one that was there.
    if (this.blocks.length) this.changeShell({ sawMarks: true })
  }
}

function describe({ changedAt: _, origin: __, ...block }: TrackedBlock, keptFrom: number): TerminalBlock {
  return { ...block, retainedStart: Math.max(block.outputStart, keptFrom) }
}
