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
  /** Tells the backend how much of the output was drawn. Only then does it send more. */
  confirm: (epoch: number, offset: number) => void
}
export interface TerminalAttachSinks {
  /** Number of lines that the renderer keeps. */
  heldLines: () => number
  /** Draws bytes and then calls `done`. It may be called again before that. What fills a new view begins with a reset. */
  write: (bytes: Uint8Array, done: () => void) => void
  /**
   * Receives the output in order before it is drawn, with changes in the list of the shell's commands. With `isSeed`, the output
   * starts anew. If lines were left out, `covered` is the length of the output for which `bytes` stand.
   */
  onBytes?: (
    epoch: number,
    offset: number,
    bytes: Uint8Array,
    isSeed: boolean,
    blocks: BlockStreamSnapshot | BlockStreamPatch | null,
    covered: number,
  ) => void
  /**
   * Whether the backend is starting the shell. It answers an attach only after that, which may take minutes: the person may have to
   * say first if they trust the folder's files.
   */
  isStarting?: () => boolean
  /** Replaces a renderer that no longer responds. */
  recreateRenderer?: () => void
  onAttached?: (attachment: TerminalAttachResult) => void
  onPhase?: (phase: TerminalAttachPhase) => void
  onError?: (error: unknown) => void
  onInputRejected?: (reason: NonNullable<TerminalInputResult['reason']>) => void
  /**
   * Called when input was lost because the backend had just exited. Receives everything typed since the last line that arrived,
   * with corrections applied.
   */
  onInputLost?: (typed: string) => void
  /** Reads the unfinished line of a shell that has exited, to type it into the next shell. Null without a prompt. */
  readLine?: () => string | null
}

const ATTACH_TIMEOUT_MS = 10_000
const RETRY_DELAYS_MS = [1000, 2000, 5000, 10_000]
const SEED_TIMEOUT_MS = 10_000
const RESIZE_DEBOUNCE_MS = 75
/** If the renderer falls behind by more than this, it gets the end of the output again instead of all of it. */
const MAX_UNDRAWN_BYTES = 16 * 1024 * 1024
/** How many bytes a view still draws after it was hidden. Drawing a flood of output would slow down the visible views. */
const HIDDEN_CAP = 512 * 1024
/**
 * Number of drawn bytes after which the backend is told. Must stay below the smallest amount that the backend sends without
 * confirmation.
 */
const CONFIRM_EVERY = 32 * 1024
const RESET = [27, 99] // ESC c

/** Keys that follow lost input within this time belong to the same line, and are dropped as well. */
const PAUSE_MS = 600
/** After a pause of this length, the person is assumed to have seen what stands at the prompt. */
const SEEN_MS = 2000

const WORD_BACK = '\x1b\x7f'
/** Escape sequences: keys without a letter, and the terminal's answers to programs. */
const ESCAPES = /\x1b(?:O.|\[[0-?]*[ -/]*[@-~]?|[P\]^_].*?(?:\x07|\x1b\\|$)|[^O[])?/gs
/** Ends a command with "; ", so that the next one can follow on the same line. */
const joinCommands = (line: string) =>
  line.replace(/(\\?\S)\s*$/, (_, last) => last + (';&|'.includes(last) ? ' ' : '; '))
const breakLine = (line: string) => `${line}\n`
/** Applies typed keys to a line, as a shell does. `enter` returns the line after Enter was pressed. */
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
 * Shows the output of a terminal without losing or repeating a byte, and sends input in order. The stream is counted in bytes
 * within an epoch. If an offset doesn't fit, the view is filled again with the output that the backend keeps.
 */
export class TerminalAttachClient {
  epoch: number | null = null
  sessionId: string | null = null
  /** Offset up to which the stream was processed. */
  cursor = 0
  private current: TerminalAttachPhase = 'detached'
  private disposed = false
  /** Increases with each attach and failure. Callbacks from an older generation are ignored. */
  private generation = 0
  private early: TerminalDataChunk[] = []
  private unparsed = 0
  private confirmed = 0
  private hidden = false
  private hiddenBytes = 0
  private held = false

  /** Time at which input was lost because the backend had just exited. */
  private lostAt = -Infinity
  private lost = ''
  /** The current line as far as it was sent, and everything typed since the last loss. */
  private unfinished = ''
  private typedAt = -Infinity
  /** Time of the last key of a line whose beginning was lost. */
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
  ) {}

  get phase(): TerminalAttachPhase {
    return this.current
  }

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
  /** A view that printed a lot while hidden is filled again when it becomes visible. */
  setHidden(hidden: boolean): void {
    if (hidden === this.hidden) return
    this.hidden = hidden
    if (!hidden && this.hiddenBytes > HIDDEN_CAP && this.current === 'live') this.resync()
    this.hiddenBytes = 0
    // Another view may have changed the program's size meanwhile.
    if (!hidden) this.sentSize = null
  }
  /** Holds back output while the mouse button is pressed, because text that moves can't be selected. */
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
    this.resizeTimer = setTimeout(() => this.flushResize(), RESIZE_DEBOUNCE_MS)
  }

  handleData(chunk: TerminalDataChunk): void {
    if (this.disposed || this.current === 'detached') return
    if (this.current !== 'live' || this.held) this.early.push(chunk)
    else if (!this.hidden || (this.hiddenBytes += chunk.data.length) <= HIDDEN_CAP) this.apply(chunk)
  }

  input(text: string): void {
    if (this.disposed || !text) return
    // No program has been shown yet that Escape could be meant for. A shell would read it together with the next letter.
    if (this.epoch === null && text === '\x1b') return
    // A new terminal has the focus before its size is known. Input typed until then is sent once it is attached.
    const isOver = this.current === 'detached' && !this.retryTimer && this.wantedSize !== null
    if (isOver) return this.sinks.onInputRejected?.('notAttached')
    const isPaused = performance.now() - this.typedAt >= SEEN_MS
    this.typedAt = performance.now()
    const isHeard = !this.writing && !this.typed && !this.lost
    if (isPaused && isHeard) this.unfinished = ''
    // The rest of a line whose beginning was lost could be a different command, so it is dropped too. The terminal's own answers
    // to programs aren't part of the line.
    if (!text.startsWith('\x1b') || text === WORD_BACK) {
      const now = performance.now()
      if (now - this.lostAt < PAUSE_MS) return this.loseInput(text)
      // On a busy computer, keys arrive late and part of the line may already stand at the prompt. The first Enter is dropped, so
      // that the line can be checked before it runs.
      const isTorn = now - this.tornAt < SEEN_MS
      this.tornAt = isTorn && !text.includes('\r') ? now : -Infinity
      if (isTorn && text === '\r') return
    }
    this.typed += text
    // Send at once: waiting for the page to draw would delay the key's echo.
    void this.flushInput()
  }

  /** Returns the input that wasn't sent yet, for the view that replaces this one. */
  takeTyped(): string {
    const { typed } = this
    this.typed = ''
    return typed
  }
  /** The view can be used again with `attach` or `resync`. */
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
    const setDeadline = () => {
      this.deadline = setTimeout(() => {
        if (!isCurrent()) return
        if (this.sinks.isStarting?.()) setDeadline()
        else this.fail(new Error(`Terminal attach timed out after ${ATTACH_TIMEOUT_MS}ms`))
      }, ATTACH_TIMEOUT_MS)
    }
    setDeadline()
    // Asks for twice as many lines as the renderer keeps, because programs move the cursor up and overwrite lines.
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
    const delay = RETRY_DELAYS_MS[Math.min(this.retryIndex++, RETRY_DELAYS_MS.length - 1)]
    this.retryTimer = setTimeout(() => this.start('attaching'), delay)
    this.setPhase('detached')
    this.sinks.onError?.(error)
  }

  private seed(attachment: TerminalAttachResult): void {
    this.sinks.onAttached?.(attachment)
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
    }, SEED_TIMEOUT_MS)
    const seed = decodeBase64(attachment.seedBase64)
    const { epoch, seedEndOffset, blocks } = attachment
    this.sinks.onBytes?.(epoch, seedEndOffset - seed.length, seed, true, blocks, seed.length)
    if (line !== null) {
      const written = typeOn(line, this.lost, joinCommands)
      this.typed = written + this.typed
      this.lostAt = -Infinity
      // The first Enter is dropped, so that the line can be checked before it runs.
      if (written) this.tornAt = performance.now()
    }
    this.lost = ''
    // Sends the waiting input now, so that the shell can run it while its earlier output is still being drawn.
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
    // Changes of command blocks may come without output.
    if (end <= this.cursor && chunk.blocks)
      this.sinks.onBytes?.(epoch, this.cursor, new Uint8Array(), false, chunk.blocks, 0)
    if (end <= this.cursor) return
    // These bytes stand for a longer piece of output, so no part of them can be left out.
    if (chunk.covered !== undefined && offset < this.cursor) return this.resync()
    const fresh = chunk.data.subarray(this.cursor - offset)
    const size = end - this.cursor
    this.sinks.onBytes?.(epoch, this.cursor, fresh, false, chunk.blocks, size)
    this.cursor = end
    this.write(fresh, size)
    if (this.unparsed > MAX_UNDRAWN_BYTES) this.resync()
  }
  /** `covered` is the length of the output for which the bytes stand. It is greater than theirs if lines were left out. */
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
    // The sender updates its state after this call, so `onInputLost` is called later.
    this.unfinished += text
    const typed = typeOn('', this.unfinished, breakLine)
    queueMicrotask(() => this.sinks.onInputLost?.(typed))
  }
  /** Only one write at a time, so that refused input can be sent again before the rest. */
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
