import { shortenOutput } from '@shared/terminals/shorten-output.ts'
import type { OutputRing } from './output-ring.ts'
import { ViewScreen } from './view-screen.ts'

/** Maximum of bytes sent but not yet drawn, for all panes of a page and for one pane. */
const WINDOW = 2 * 1024 * 1024
const MAX_WINDOW = 512 * 1024
/** Must be larger than the amount after which the page confirms what it has drawn, or sending would stall. */
const MIN_WINDOW = 64 * 1024
const MAX_CHUNK = 64 * 1024
/** Panes with more undrawn bytes than this share WINDOW. */
const BUSY = 32 * 1024
/** Views that are further behind than this skip lines that would only scroll through. */
const FAR_BEHIND = 256 * 1024
/** The program waits for a view that is further behind than this, not counting skipped lines. */
const TOO_FAR = 512 * 1024
/** A view that has drawn nothing for so long is hidden or hangs. */
const DRAWING_MS = 250

export interface ViewContent {
  /** Number of lines that the view's buffer holds, or more. */
  lines: number
  seed: Buffer
}
interface Stream {
  readonly epoch: number
  readonly ring: OutputRing
}

/**
 * The busy panes of a page, and when each was last busy. All panes share the page's connection, so undrawn output of one
 * delays the echo of typed keys in another.
 */
export type BusyPanes = Map<PacedOutput, number>
function countBusy(busyPanes: BusyPanes): number {
  const now = performance.now()
  for (const [pace, since] of busyPanes) if (now - since > DRAWING_MS) busyPanes.delete(pace)
  return busyPanes.size
}

/** `covered`: how many bytes of the stream `bytes` replaces. */
export type SendOutput = (epoch: number, offset: number, bytes: Buffer, covered: number) => void

/**
 * Sends a pane's output no faster than the view draws it. Pending output stays in the ring. Once the ring has dropped some
 * of it, the view must attach again.
 */
export class PacedOutput {
  private epoch = -1
  private sent = 0
  private drawn = 0
  private printed = 0
  private missed = false
  private lastDrawn = -Infinity

  private lines: number | null = null
  private screen = new ViewScreen()
  /** Offset in the stream before which no lines can be skipped. */
  private lookFrom = 0
  /** `standIn` replaces the next `covered` bytes of the stream, without the skipped lines. */
  private skipped: { standIn: Buffer; covered: number } | null = null

  constructor(
    private readonly send: SendOutput,
    private readonly busyPanes: BusyPanes,
  ) {}

  /** Whether the view must attach again to go on. */
  get hasMissedOutput(): boolean {
    return this.missed
  }

  /** Whether the view is so far behind that the program should wait. */
  get isDrawing(): boolean {
    return this.isAwake && !this.missed && this.printed - this.nextOffset > TOO_FAR
  }
  private get nextOffset(): number {
    return this.sent + (this.skipped?.covered ?? 0)
  }
  private get isAwake(): boolean {
    return performance.now() - this.lastDrawn < DRAWING_MS
  }

  /** Starts after the view was filled up to `offset`. Without `content`, no lines are skipped. */
  join(epoch: number, offset: number, content?: ViewContent): void {
    this.lines = content?.lines ?? null
    this.screen = new ViewScreen()
    if (content) this.screen.note(content.seed)
    this.lookFrom = 0
    this.skipped = null
    this.epoch = epoch
    this.sent = this.drawn = this.printed = offset
    this.missed = false
    this.lastDrawn = performance.now()
  }
  push(stream: Stream, offset: number, bytes: Buffer): void {
    if (stream.epoch !== this.epoch) this.join(stream.epoch, offset)
    this.printed = offset + bytes.length
    if (this.sent !== offset || !this.hasRoom()) return this.fill(stream)
    this.pass(offset, bytes)
  }
  /** The view has drawn everything up to `offset`. */
  confirm(stream: Stream, epoch: number, offset: number): void {
    if (epoch !== this.epoch || epoch !== stream.epoch) return
    this.drawn = Math.max(this.drawn, Math.min(offset, this.sent))
    this.lastDrawn = performance.now()
    this.noteBusy()
    this.fill(stream)
  }

  /** For data that goes along with the output and can't wait for more of it. */
  sendNothing(): void {
    if (!this.missed && this.epoch >= 0) this.send(this.epoch, this.sent, Buffer.alloc(0), 0)
  }

  private noteBusy(): void {
    if (this.sent - this.drawn > BUSY) this.busyPanes.set(this, performance.now())
  }
  private pass(offset: number, bytes: Buffer, covered = bytes.length): void {
    this.sent += covered
    this.noteBusy()
    if (this.lines !== null) this.screen.note(bytes)
    this.send(this.epoch, offset, bytes, covered)
  }
  /** Skips lines of the pending output. Runs also while the view can't take more, so that the program needn't wait. */
  private skipLines(ring: OutputRing): void {
    const { nextOffset, skipped } = this
    const behind = ring.endOffset - nextOffset
    if (this.lines === null || behind < FAR_BEHIND || nextOffset < this.lookFrom) return
    const bytes = this.screen.scrollsThrough ? ring.read(nextOffset, behind) : null
    if (!bytes) return
    const before = skipped?.standIn ?? Buffer.alloc(0)
    const { blockedAt, cut, standIn } = shortenOutput(Buffer.concat([before, bytes]), this.lines)
    // Scanning takes time too, so the next scan waits for more output.
    this.lookFrom = nextOffset + Math.max((blockedAt ?? 0) - before.length, MAX_CHUNK)
    if (cut)
      this.skipped = {
        standIn: Buffer.from(standIn),
        covered: (skipped?.covered ?? 0) + cut - before.length,
      }
  }
  private fill({ ring }: Stream): void {
    if (!this.missed) this.skipLines(ring)
    while (this.sent < ring.endOffset && this.hasRoom()) {
      const { skipped } = this
      if (skipped) {
        this.skipped = null
        this.pass(this.sent, skipped.standIn, skipped.covered)
        continue
      }
      const offset = this.sent
      const bytes = ring.read(offset, MAX_CHUNK)
      if (bytes) this.pass(offset, bytes)
      else {
        // An offset that doesn't continue the view's content makes the view attach again.
        this.missed = true
        this.send(this.epoch, ring.endOffset, Buffer.alloc(0), 0)
      }
    }
  }
  private hasRoom(): boolean {
    const share = Math.min(MAX_WINDOW, WINDOW / Math.max(1, countBusy(this.busyPanes)))
    const window = this.isAwake ? Math.max(MIN_WINDOW, share) : MIN_WINDOW
    return !this.missed && this.sent - this.drawn < window
  }
}
