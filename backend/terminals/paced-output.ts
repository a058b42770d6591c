import { shortenOutput } from '@shared/terminals/shorten-output.ts'
import type { OutputRing } from './output-ring.ts'
import { ViewScreen } from './view-screen.ts'

/** Limits for output that was sent but not yet drawn, in bytes: for all panes of a page together, and for a single pane. */
const WINDOW = 2 * 1024 * 1024
const MAX_WINDOW = 512 * 1024
/**
 * Smallest limit for a pane. The page confirms what it has drawn only from time to time, and with a smaller limit, sending would
 * stop in between.
 */
const MIN_WINDOW = 64 * 1024
const MAX_CHUNK = 64 * 1024
/** Number of undrawn bytes from which a pane counts as busy. All busy panes share WINDOW. */
const BUSY = 32 * 1024
/** Number of bytes by which a view has to be behind before lines are left out that would only scroll through it. */
const FAR_BEHIND = 256 * 1024
/** Number of bytes by which a view may be behind before the program has to wait. Left-out lines don't count. */
const TOO_FAR = 512 * 1024
/** If a view has drawn nothing for this long, it is hidden or hangs. The program then no longer waits for it. */
const DRAWING_MS = 250

export interface ViewContent {
  /** How many lines the view keeps, or more. */
  lines: number
  seed: Buffer
}
interface Stream {
  readonly epoch: number
  readonly ring: OutputRing
}

/**
 * The busy panes of a page, each with the time at which it was last busy. All panes use the same connection, so undrawn output of
 * one delays the echo of typed keys in another.
 */
export type BusyPanes = Map<PacedOutput, number>
function countBusy(busyPanes: BusyPanes): number {
  const now = performance.now()
  for (const [pace, since] of busyPanes) if (now - since > DRAWING_MS) busyPanes.delete(pace)
  return busyPanes.size
}

/**
 * Sends output to a view. `covered` is how many bytes of the stream are replaced by `bytes`, which may be shorter because lines
 * were left out.
 */
export type SendOutput = (epoch: number, offset: number, bytes: Buffer, covered: number) => void

/**
 * Sends a pane's output no faster than the view draws it. Output that waits stays in the ring, which keeps only the latest. If
 * some of it is dropped there before it was sent, the view has to load the terminal's content anew.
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
  /** Offset before which no lines can be left out, because they were examined already. */
  private lookFrom = 0
  /** Output in which lines were left out. `standIn` is sent in place of the next `covered` bytes of the stream. */
  private skipped: { standIn: Buffer; covered: number } | null = null

  constructor(
    private readonly send: SendOutput,
    private readonly busyPanes: BusyPanes,
  ) {}

  /** True if the view has missed output, and has to load the terminal's content anew. */
  get hasMissedOutput(): boolean {
    return this.missed
  }

  /** True if the view is so far behind that the program should wait. */
  get isDrawing(): boolean {
    return this.isAwake && !this.missed && this.printed - this.nextOffset > TOO_FAR
  }
  private get nextOffset(): number {
    return this.sent + (this.skipped?.covered ?? 0)
  }
  private get isAwake(): boolean {
    return performance.now() - this.lastDrawn < DRAWING_MS
  }

  /** Begins to send output to a view that shows everything up to `offset`. Without `content`, no lines are left out. */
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
  /** Called when the view has drawn everything up to `offset`. */
  confirm(stream: Stream, epoch: number, offset: number): void {
    if (epoch !== this.epoch || epoch !== stream.epoch) return
    this.drawn = Math.max(this.drawn, Math.min(offset, this.sent))
    this.lastDrawn = performance.now()
    this.noteBusy()
    this.fill(stream)
  }

  /** Sends a message without output, for data that is sent along with output and can't wait for more of it. */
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
  /**
   * Leaves out lines that would only scroll through the view. Done even while the view can take no more output, so that the
   * program needn't wait.
   */
  private skipLines(ring: OutputRing): void {
    const { nextOffset, skipped } = this
    const behind = ring.endOffset - nextOffset
    if (this.lines === null || behind < FAR_BEHIND || nextOffset < this.lookFrom) return
    const pieces = this.screen.scrollsThrough ? ring.readPieces(nextOffset, behind) : null
    if (!pieces) return
    const before = skipped?.standIn ?? Buffer.alloc(0)
    const { blockedAt, cut, standIn } = shortenOutput(Buffer.concat([before, ...pieces]), this.lines)
    // Waits for more output before it examines the rest again, because that takes time, too.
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
        // Sends an offset that doesn't continue the view's content. By this, the view notices that it has to load everything
        // anew.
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
