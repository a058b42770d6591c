import type {
  TerminalAttachment,
  TerminalInputReply,
  TerminalsEvents,
  TerminalSize,
} from '@shared/contract/terminals.ts'
import { decodeBase64 } from './base64.ts'

export type TerminalAttachPhase = 'detached' | 'attaching' | 'seeding' | 'live' | 'resyncing'
type Chunk = TerminalsEvents['terminal:data']
type Timer = ReturnType<typeof setTimeout>

export interface TerminalAttachTransport {
  attach: (size: TerminalSize, lines: number) => Promise<TerminalAttachment>
  write: (data: string) => Promise<TerminalInputReply | undefined>
  resize: (cols: number, rows: number) => void
  /** Says that the output has been drawn up to an offset, so that more may come. */
  confirm: (epoch: number, offset: number) => void
}
export interface TerminalAttachSinks {
  /** How many lines the renderer holds. */
  heldLines: () => number
  /** Takes bytes; `done` says that they have been drawn. */
  write: (bytes: Uint8Array, done: () => void) => void
  /** Throws away a renderer that no longer answers, and makes a new one. */
  recreateRenderer?: () => void
  onAttached?: (attachment: TerminalAttachment) => void
  onPhase?: (phase: TerminalAttachPhase) => void
  onError?: (error: unknown) => void
  onInputRejected?: (reason: NonNullable<TerminalInputReply['reason']>) => void
}

const ATTACH_TIMEOUT_MS = 10_000
const RETRY_MS = [1000, 2000, 5000, 10_000]
const SEED_TIMEOUT_MS = 10_000
const RESIZE_MS = 75
/** Output that the renderer has taken but not drawn. Above the first mark it gets no more until below the second. */
const HIGH_MARK = 512 * 1024
const LOW_MARK = 256 * 1024
/** A renderer that falls further behind than this gets the end of the output anew instead of all of it. */
const HARD_CAP = 16 * 1024 * 1024
/** A view that nobody sees takes this much more. After it, drawing would only slow down those that are seen. */
const HIDDEN_CAP = 512 * 1024
/** How often the backend hears how far the drawing has come, in bytes. */
const CONFIRM_EVERY = 128 * 1024
const RESET = [27, 99] // ESC c

/**
 * Shows one terminal's output without a byte lost or doubled, and sends what is typed in its order. The stream is counted
 * in bytes within an epoch; whenever the count doesn't fit, the view is filled anew from what the backend keeps.
 */
export class TerminalAttachClient {
  private current: TerminalAttachPhase = 'detached'
  private epoch: number | null = null
  private cursor = 0
  private sessionId: string | null = null
  private disposed = false
  /** Every attach and every failure starts a new one; what was begun under an older one no longer counts. */
  private generation = 0
  private early: Chunk[] = []
  private unparsed = 0
  private confirmed = 0
  private held: Uint8Array[] = []
  private heldBytes = 0
  private hidden = false
  private hiddenBytes = 0

  private input = ''
  private flushScheduled = false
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
  }
  resize(size: TerminalSize): void {
    if (this.disposed) return
    this.wantedSize = wholeSize(size)
    if (this.current === 'detached') return
    clearTimeout(this.resizeTimer)
    this.resizeTimer = setTimeout(() => this.flushResize(), RESIZE_MS)
  }

  handleData(chunk: Chunk): void {
    if (this.disposed || this.current === 'detached') return
    if (this.current !== 'live') this.early.push(chunk)
    else if (!this.hidden || (this.hiddenBytes += chunk.dataBase64.length) <= HIDDEN_CAP) this.apply(chunk)
  }

  send(text: string): void {
    if (this.disposed || !text) return
    if (this.current === 'detached' && !this.retryTimer) return this.sinks.onInputRejected?.('notAttached')
    this.input += text
    if (this.flushScheduled) return
    this.flushScheduled = true
    queueMicrotask(() => {
      this.flushScheduled = false
      void this.flushInput()
    })
  }

  dispose(): void {
    this.disposed = true
    this.generation++
    this.stopTimers()
    clearTimeout(this.resizeTimer)
    this.early = []
    this.held = []
    this.input = ''
    this.setPhase('detached')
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
    const timeout = new Error(`Terminal attach timed out after ${ATTACH_TIMEOUT_MS}ms`)
    this.deadline = setTimeout(() => isCurrent() && this.fail(timeout), ATTACH_TIMEOUT_MS)
    // Twice as many as the renderer holds, since programs also move back up and draw over what they have drawn.
    this.transport.attach(size, 2 * this.sinks.heldLines()).then(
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
    const delay = RETRY_MS[Math.min(this.retryIndex++, RETRY_MS.length - 1)]
    this.retryTimer = setTimeout(() => this.start('attaching'), delay)
    this.setPhase('detached')
    this.sinks.onError?.(error)
  }

  private seed(attachment: TerminalAttachment): void {
    this.sinks.onAttached?.(attachment)
    this.epoch = attachment.epoch
    this.sessionId = attachment.sessionId
    this.cursor = attachment.seedEndOffset
    this.unparsed = 0
    this.held = []
    this.heldBytes = 0
    this.setPhase('seeding')
    this.deadline = setTimeout(() => {
      this.generation++
      this.sinks.onError?.(new Error('Terminal renderer stalled; rebuilding the view.'))
      this.sinks.recreateRenderer?.()
      this.setPhase('detached')
      this.start('attaching')
    }, SEED_TIMEOUT_MS)
    const seed = decodeBase64(attachment.seedBase64)
    const bytes = new Uint8Array(RESET.length + seed.length)
    bytes.set(RESET)
    bytes.set(seed, RESET.length)
    this.write(bytes, () => {
      clearTimeout(this.deadline)
      this.confirmed = attachment.seedEndOffset
      this.setPhase('live')
      const early = this.early
      this.early = []
      for (const chunk of early) this.handleData(chunk)
      this.flushResize()
      void this.flushInput()
    })
  }

  private apply(chunk: Chunk): void {
    const { epoch, offset, sessionId } = chunk
    if ((this.sessionId && sessionId !== this.sessionId) || epoch < this.epoch!) return
    const isGap = epoch > this.epoch! || offset > this.cursor
    if (isGap) {
      this.early.push(chunk)
      return this.resync()
    }
    const bytes = decodeBase64(chunk.dataBase64)
    const end = offset + bytes.length
    if (end <= this.cursor) return
    const fresh = bytes.subarray(this.cursor - offset)
    this.cursor = end
    if (!this.held.length && this.unparsed < HIGH_MARK) return this.write(fresh)
    this.held.push(fresh)
    this.heldBytes += fresh.length
    if (this.unparsed + this.heldBytes > HARD_CAP) this.resync()
  }
  private write(bytes: Uint8Array, then?: () => void): void {
    const { generation } = this
    this.unparsed += bytes.length
    this.sinks.write(bytes, () => {
      if (generation !== this.generation) return
      this.unparsed -= bytes.length
      this.confirmDrawn()
      this.releaseHeld()
      then?.()
    })
  }
  private confirmDrawn(): void {
    const drawn = this.cursor - this.unparsed - this.heldBytes
    if (this.current !== 'live' || drawn - this.confirmed < CONFIRM_EVERY) return
    this.confirmed = drawn
    this.transport.confirm(this.epoch!, drawn)
  }
  private releaseHeld(): void {
    if (this.current !== 'live' || this.unparsed > LOW_MARK) return
    while (this.held.length && this.unparsed < HIGH_MARK) this.write(this.takeHeld())
  }

  /** In one large piece: after each little one the renderer might draw. */
  private takeHeld(): Uint8Array {
    let count = 0
    let size = 0
    while (count < this.held.length && size < HIGH_MARK) size += this.held[count++]!.length
    const piece = new Uint8Array(size)
    let at = 0
    for (const bytes of this.held.splice(0, count)) {
      piece.set(bytes, at)
      at += bytes.length
    }
    this.heldBytes -= size
    return piece
  }

  private flushResize(): void {
    const { wantedSize: size, sentSize: sent } = this
    if (this.current !== 'live' || !size || (size.cols === sent?.cols && size.rows === sent.rows)) return
    this.sentSize = size
    this.transport.resize(size.cols, size.rows)
  }

  /** One write at a time, so that what is refused can go first again. */
  private async flushInput(): Promise<void> {
    if (this.writing || !this.input || (this.current !== 'live' && this.current !== 'seeding')) return
    const text = this.input
    this.input = ''
    this.writing = true
    let reply: TerminalInputReply | undefined
    try {
      reply = await this.transport.write(text)
    } catch (error) {
      if (!this.disposed) this.sinks.onError?.(error)
    }
    this.writing = false
    if (this.disposed) return
    if (reply?.reason === 'notAttached' && !this.resending) {
      this.resending = true
      this.input = text + this.input
      return this.resync()
    }
    this.resending = false
    if (reply && !reply.accepted && reply.reason) this.sinks.onInputRejected?.(reply.reason)
    await this.flushInput()
  }
}

function wholeSize({ cols, rows }: TerminalSize): TerminalSize {
  return { cols: Math.max(1, Math.trunc(cols)), rows: Math.max(1, Math.trunc(rows)) }
}
