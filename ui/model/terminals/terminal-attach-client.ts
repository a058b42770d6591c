import type {
  BlockStreamPatch,
  BlockStreamSnapshot,
  TerminalAttachResult,
  TerminalInputResult,
  TerminalsEvents,
  TerminalSize,
} from '@shared/contract/terminals.ts'
import { decodeBase64 } from './base64.ts'

export type TerminalAttachPhase = 'detached' | 'attaching' | 'seeding' | 'live' | 'resyncing'
type TerminalDataChunk = TerminalsEvents['terminal:data']
type Timer = ReturnType<typeof setTimeout>

export interface TerminalAttachTransport {
  attach: (size: TerminalSize, lines: number, wantsBlocks: boolean) => Promise<TerminalAttachResult>
  write: (data: string) => Promise<TerminalInputResult | undefined>
  resize: (cols: number, rows: number) => void
  /** Says that the output has been drawn up to an offset, so that more may come. */
  confirm: (epoch: number, offset: number) => void
}
export interface TerminalAttachSinks {
  /** How many lines the renderer holds. */
  heldLines: () => number
  /** Takes bytes, also while others wait; `done` says that they have been drawn. A seed begins with a full reset. */
  write: (bytes: Uint8Array, done: () => void) => void
  /**
   * Hears the stream in its order, before it is written, with what a shell's commands are. A seed begins it anew. `covered` is
   * how long a piece the bytes stand for, when lines were left out.
   */
  onBytes?: (
    epoch: number,
    offset: number,
    bytes: Uint8Array,
    isSeed: boolean,
    blocks: BlockStreamSnapshot | BlockStreamPatch | null,
    covered: number,
  ) => void
  /** Throws away a renderer that no longer answers, and makes a new one. */
  recreateRenderer?: () => void
  onAttached?: (attachment: TerminalAttachResult) => void
  onPhase?: (phase: TerminalAttachPhase) => void
  onError?: (error: unknown) => void
  onInputRejected?: (reason: NonNullable<TerminalInputResult['reason']>) => void
  /**
   * What was sent last never got there, as the backend had just gone. Hears all that was typed since the last line that did,
   * without what was corrected.
   */
  onInputLost?: (typed: string) => void
  /** Takes what was typed before anything was shown, as far as it isn't for the program; answers the rest. */
  claimInput?: (text: string) => string
  /** What is half written at the prompt, while the shell that is shown has gone: the next one is given it. Null without a prompt. */
  readLine?: () => string | null
}

const DEFAULTS = {
  attachTimeoutMs: 10_000,
  attachRetryBackoffMs: [1000, 2000, 5000, 10_000],
  seedWatchdogMs: 10_000,
  resizeDebounceMs: 75,
  /** A renderer that falls further behind than this gets the end of the output anew instead of all of it. */
  flowHardCapBytes: 16 * 1024 * 1024,
}
export type TerminalAttachOptions = Partial<typeof DEFAULTS>
/** A view that nobody sees takes this much more. After it, drawing would only slow down those that are seen. */
const HIDDEN_CAP = 512 * 1024
/** How often the backend hears how far the drawing has come, in bytes. It must stay below the least that it lets a view have. */
const CONFIRM_EVERY = 32 * 1024
const RESET = [27, 99] // ESC c

/** Keys that follow each other quicker belong together. */
const PAUSE_MS = 600
/** Who pauses for so long while they type has seen what stands there. */
const SEEN_MS = 2000

/** Alt+Backspace. */
const WORD_BACK = '\x1b\x7f'
/** Keys without a letter, and what the terminal itself answers to programs. */
const ESCAPES = /\x1b(?:O.|\[[0-?]*[ -/]*[@-~]?|[P\]^_].*?(?:\x07|\x1b\\|$)|[^O[])?/gs
/** Further commands stand behind the first one, and are run with it. */
const joinCommands = (line: string) =>
  line.replace(/(\\?\S)\s*$/, (_, last) => last + (';&|'.includes(last) ? ' ' : '; '))
const breakLine = (line: string) => `${line}\n`
/** A line after what was typed on at it while nobody heard it. */
function typeOn(line: string, keys: string, enter: (line: string) => string): string {
  for (const key of keys.replaceAll(WORD_BACK, '\x17').replace(ESCAPES, ''))
    if (key === '\r') line = enter(line)
    else if (key === '\x7f') line = [...line].slice(0, -1).join('')
    else if (key === '\x17') line = line.replace(/\S*\s*$/, '')
    else if (key === '\x03' || key === '\x15') line = ''
    else if (!/\p{Cc}/u.test(key)) line += key
  return line
}

/**
 * Shows one terminal's output without a byte lost or doubled, and sends what is typed in its order. The stream is counted
 * in bytes within an epoch; whenever the count doesn't fit, the view is filled anew from what the backend keeps.
 */
export class TerminalAttachClient {
  epoch: number | null = null
  sessionId: string | null = null
  /** The stream has been taken in up to here. */
  cursor = 0
  private readonly options: typeof DEFAULTS
  private current: TerminalAttachPhase = 'detached'
  private disposed = false
  /** Every attach and every failure starts a new one; what was begun under an older one no longer counts. */
  private generation = 0
  private early: TerminalDataChunk[] = []
  private unparsed = 0
  private confirmed = 0
  private hidden = false
  private hiddenBytes = 0
  private held = false

  /** When something that was typed never got there, as the backend had just gone. */
  private lostAt = -Infinity
  private lost = ''
  /** What a program has been given of a line, and what was typed since. */
  private unfinished = ''
  private typedAt = -Infinity
  /** When the last key came of a line whose beginning was lost. */
  private tornAt = -Infinity
  private typed = ''
  private writing = false
  private resending = false

  private wantedSize: TerminalSize | null = null
  private sentSize: TerminalSize | null = null
  private retryIndex = 0
  private retryTimer: Timer | undefined
  private deadline: Timer | undefined
  private resizeTimer: Timer | undefined

  constructor(
    private readonly transport: TerminalAttachTransport,
    private readonly sinks: TerminalAttachSinks,
    options: TerminalAttachOptions = {},
  ) {
    this.options = { ...DEFAULTS, ...options }
  }

  get phase(): TerminalAttachPhase {
    return this.current
  }

  /** Also answers whether a state that the backend reports fits what is shown. */
  isShowing(epoch: number, sessionId: string | null): boolean {
    return this.epoch === epoch && (!sessionId || !this.sessionId || sessionId === this.sessionId)
  }

  attach(size: TerminalSize): void {
    if (this.disposed) return
    this.wantedSize = wholeSize(size)
    this.retryIndex = 0
    this.start(this.current === 'detached' ? 'attaching' : 'resyncing')
  }
  resync(): void {
    if (this.current !== 'attaching' && this.current !== 'resyncing') this.start('resyncing')
  }
  /** A view that printed a lot while it was hidden is filled anew when it is shown. */
  setHidden(hidden: boolean): void {
    if (hidden === this.hidden) return
    this.hidden = hidden
    if (!hidden && this.hiddenBytes > HIDDEN_CAP && this.current === 'live') this.resync()
    this.hiddenBytes = 0
    // Meanwhile another view may have given the program its own size.
    if (!hidden) this.sentSize = null
  }
  /** What comes meanwhile is shown afterwards, so that nothing moves under somebody's hand. */
  setHeld(held: boolean): void {
    if (held === this.held) return
    this.held = held
    if (!held && this.current === 'live') this.applyEarly()
  }
  resize(size: TerminalSize): void {
    if (this.disposed) return
    this.wantedSize = wholeSize(size)
    if (this.current === 'detached') return
    clearTimeout(this.resizeTimer)
    this.resizeTimer = setTimeout(() => this.flushResize(), this.options.resizeDebounceMs)
  }

  handleData(chunk: TerminalDataChunk): void {
    if (this.disposed || this.current === 'detached') return
    if (this.current !== 'live' || this.held) this.early.push(chunk)
    else if (!this.hidden || (this.hiddenBytes += chunk.data.length) <= HIDDEN_CAP) this.apply(chunk)
  }

  input(text: string): void {
    if (this.disposed || !text) return
    // A new terminal has the keyboard before it knows its size: what is typed by then is sent once it is attached.
    const isOver = this.current === 'detached' && !this.retryTimer && this.wantedSize !== null
    if (isOver) return this.sinks.onInputRejected?.('notAttached')
    const isPaused = performance.now() - this.typedAt >= SEEN_MS
    this.typedAt = performance.now()
    const isHeard = !this.writing && !this.typed && !this.lost
    if (isPaused && isHeard) this.unfinished = ''
    // The rest of a line whose beginning was lost could be another command. What the terminal itself answers is no part of it.
    if (!text.startsWith('\x1b') || text === WORD_BACK) {
      const now = performance.now()
      if (now - this.lostAt < PAUSE_MS) return this.loseInput(text)
      // On a busy computer keys come late, and some of the rest may stand at the prompt: the first Enter only lets it be seen.
      const isTorn = now - this.tornAt < SEEN_MS
      this.tornAt = isTorn && !text.includes('\r') ? now : -Infinity
      if (isTorn && text === '\r') return
    }
    this.typed += text
    // At once: what the page has yet to draw for a key would hold up its echo.
    void this.flushInput()
  }

  /** What was typed and not sent yet, for the view that takes over. */
  takeTyped(): string {
    const { typed } = this
    this.typed = ''
    return typed
  }
  /** A later `attach` or `resync` begins again. */
  detach(): void {
    this.generation++
    this.stopTimers()
    clearTimeout(this.resizeTimer)
    this.early = []
    this.unparsed = 0
    this.typed = ''
    this.resending = false
    this.sentSize = this.epoch = this.sessionId = null
    this.cursor = 0
    this.setPhase('detached')
  }
  dispose(): void {
    this.disposed = true
    this.detach()
  }

  private setPhase(phase: TerminalAttachPhase): void {
    if (phase === this.current) return
    this.current = phase
    this.sinks.onPhase?.(phase)
  }
  private stopTimers(): void {
    clearTimeout(this.retryTimer)
    clearTimeout(this.deadline)
    this.retryTimer = undefined
  }

  private start(phase: 'attaching' | 'resyncing'): void {
    const size = this.wantedSize
    if (this.disposed || !size) return
    this.stopTimers()
    this.setPhase(phase)
    const generation = ++this.generation
    const isCurrent = () => generation === this.generation
    const { attachTimeoutMs } = this.options
    const timeout = new Error(`Terminal attach timed out after ${attachTimeoutMs}ms`)
    this.deadline = setTimeout(() => isCurrent() && this.fail(timeout), attachTimeoutMs)
    // Twice as many as the renderer holds, since programs also move back up and draw over what they have drawn.
    this.transport.attach(size, 2 * this.sinks.heldLines(), !!this.sinks.onBytes).then(
      attachment => {
        if (!isCurrent()) return
        clearTimeout(this.deadline)
        this.sentSize = size
        this.retryIndex = 0
        this.seed(attachment)
      },
      error => isCurrent() && this.fail(error),
    )
  }
  private fail(error: unknown): void {
    this.generation++
    this.stopTimers()
    const delays = this.options.attachRetryBackoffMs
    const delay = delays[Math.min(this.retryIndex++, delays.length - 1)]
    this.retryTimer = setTimeout(() => this.start('attaching'), delay)
    this.setPhase('detached')
    this.sinks.onError?.(error)
  }

  private seed(attachment: TerminalAttachResult): void {
    this.sinks.onAttached?.(attachment)
    const isFirst = this.epoch === null
    const isOtherShell = this.sessionId !== null && attachment.sessionId !== this.sessionId
    const line = isOtherShell ? (this.sinks.readLine?.() ?? null) : null
    this.epoch = attachment.epoch
    this.sessionId = attachment.sessionId
    this.cursor = attachment.seedEndOffset
    this.unparsed = 0
    this.setPhase('seeding')
    this.deadline = setTimeout(() => {
      this.generation++
      this.sinks.onError?.(new Error('Terminal renderer stalled; rebuilding the view.'))
      this.sinks.recreateRenderer?.()
      this.setPhase('detached')
      this.start('attaching')
    }, this.options.seedWatchdogMs)
    const seed = decodeBase64(attachment.seedBase64)
    const { epoch, seedEndOffset, blocks } = attachment
    this.sinks.onBytes?.(epoch, seedEndOffset - seed.length, seed, true, blocks, seed.length)
    if (isFirst && this.typed) {
      const typed = this.takeTyped()
      const left = this.sinks.claimInput?.(typed) ?? typed
      this.typed = left + this.typed
    }
    if (line !== null) {
      const written = typeOn(line, this.lost, joinCommands)
      this.typed = written + this.typed
      this.lostAt = -Infinity
      // The first Enter only lets it be seen.
      if (written) this.tornAt = performance.now()
    }
    this.lost = ''
    // The shell runs what was typed while its first output is still drawn.
    void this.flushInput()
    const bytes = new Uint8Array(RESET.length + seed.length)
    bytes.set(RESET)
    bytes.set(seed, RESET.length)
    this.write(bytes, bytes.length, () => {
      clearTimeout(this.deadline)
      this.confirmed = attachment.seedEndOffset
      this.setPhase('live')
      this.applyEarly()
      this.flushResize()
    })
  }

  private applyEarly(): void {
    const { early } = this
    this.early = []
    for (const chunk of early) this.handleData(chunk)
  }
  private apply(chunk: TerminalDataChunk): void {
    const { epoch, offset, sessionId } = chunk
    if ((this.sessionId && sessionId !== this.sessionId) || epoch < this.epoch!) return
    const isGap = epoch > this.epoch! || offset > this.cursor
    if (isGap) {
      this.early.push(chunk)
      return this.resync()
    }
    const end = offset + (chunk.covered ?? chunk.data.length)
    // News of a shell's commands may come without output.
    if (end <= this.cursor && chunk.blocks)
      this.sinks.onBytes?.(epoch, this.cursor, new Uint8Array(), false, chunk.blocks, 0)
    if (end <= this.cursor) return
    // Of what stands for a longer piece no part can be taken.
    if (chunk.covered !== undefined && offset < this.cursor) return this.resync()
    const fresh = chunk.data.subarray(this.cursor - offset)
    const size = end - this.cursor
    this.sinks.onBytes?.(epoch, this.cursor, fresh, false, chunk.blocks, size)
    this.cursor = end
    this.write(fresh, size)
    if (this.unparsed > this.options.flowHardCapBytes) this.resync()
  }
  /** `covered` counts what the bytes stand for. */
  private write(bytes: Uint8Array, covered: number, then?: () => void): void {
    const { generation } = this
    this.unparsed += covered
    this.sinks.write(bytes, () => {
      if (generation !== this.generation) return
      this.unparsed -= covered
      this.confirmDrawn()
      then?.()
    })
  }
  private confirmDrawn(): void {
    const drawn = this.cursor - this.unparsed
    if (this.current !== 'live' || drawn - this.confirmed < CONFIRM_EVERY) return
    this.confirmed = drawn
    this.transport.confirm(this.epoch!, drawn)
  }

  private flushResize(): void {
    const { wantedSize: size, sentSize: sent } = this
    if (this.current !== 'live' || !size || (size.cols === sent?.cols && size.rows === sent.rows)) return
    this.sentSize = size
    this.transport.resize(size.cols, size.rows)
  }

  private loseInput(text: string): void {
    this.lost += text
    this.lostAt = this.tornAt = performance.now()
    // Whoever sends it has yet to note that it went.
    this.unfinished += text
    const typed = typeOn('', this.unfinished, breakLine)
    queueMicrotask(() => this.sinks.onInputLost?.(typed))
  }
  /** One write at a time, so that what is refused can go first again. */
  private async flushInput(): Promise<void> {
    if (this.writing || !this.typed || (this.current !== 'live' && this.current !== 'seeding')) return
    const text = this.typed
    this.typed = ''
    this.writing = true
    let reply: TerminalInputResult | undefined
    try {
      reply = await this.transport.write(text)
    } catch (error) {
      const unsent = text + this.typed
      this.typed = ''
      this.loseInput(unsent)
      if (!this.disposed) this.sinks.onError?.(error)
    }
    this.writing = false
    if (this.disposed) return
    if (reply?.reason === 'notAttached' && !this.resending) {
      this.resending = true
      this.typed = text + this.typed
      return this.resync()
    }
    this.resending = false
    if (reply?.accepted) {
      this.lost = ''
      this.unfinished = (this.unfinished + text).replace(/^[^]*\r/, '')
    }
    if (reply && !reply.accepted && reply.reason) this.sinks.onInputRejected?.(reply.reason)
    await this.flushInput()
  }
}

function wholeSize({ cols, rows }: TerminalSize): TerminalSize {
  return { cols: Math.max(1, Math.trunc(cols)), rows: Math.max(1, Math.trunc(rows)) }
}
