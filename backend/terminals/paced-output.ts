import type { OutputRing } from './output-ring.ts'

/** How much of all panes may have been sent that the page has not drawn yet; a lone pane may have all of it. */
const WINDOW = 2 * 1024 * 1024
/** More than the page draws before it says so. */
const MIN_WINDOW = 64 * 1024
const MAX_CHUNK = 64 * 1024
/** Who has more than this under way shares the window with the others that do. */
const BUSY = 32 * 1024
/** A view that has drawn nothing for so long is hidden or hangs. */
const DRAWING_MS = 250

interface Stream {
  readonly epoch: number
  readonly ring: OutputRing
}

/** Everything goes to the page by one road: what one pane has under way, a key's echo in another waits for. */
const busy = new Map<PacedOutput, number>()
function countBusy(): number {
  const now = performance.now()
  for (const [pace, since] of busy) if (now - since > DRAWING_MS) busy.delete(pace)
  return busy.size
}

/**
 * Sends one pane's output no faster than it is drawn. The program never waits for that: what is held back lies in the
 * ring, and a view for which even the ring was too short is told to fill itself anew.
 */
export class PacedOutput {
  private epoch = -1
  private sent = 0
  private drawn = 0
  private missed = false
  private lastDrawn = -Infinity

  constructor(private readonly send: (epoch: number, offset: number, bytes: Buffer) => void) {}

  /** Whether the view must attach again to go on. */
  get hasMissedOutput(): boolean {
    return this.missed
  }

  /** Whether the view still draws what it was sent, so that more would only pile up. */
  get isDrawing(): boolean {
    return this.isAwake && !this.hasRoom()
  }
  private get isAwake(): boolean {
    return performance.now() - this.lastDrawn < DRAWING_MS
  }

  /** A view holds everything up to here. */
  join(epoch: number, offset: number): void {
    this.epoch = epoch
    this.sent = this.drawn = offset
    this.missed = false
    this.lastDrawn = performance.now()
  }
  /** Something new has been printed. */
  push(stream: Stream, offset: number, bytes: Buffer): void {
    if (stream.epoch !== this.epoch) this.join(stream.epoch, offset)
    if (this.sent !== offset || !this.hasRoom()) return this.fill(stream)
    this.pass(offset, bytes)
  }
  /** The view has drawn everything up to here, so that more can follow. */
  confirm(stream: Stream, epoch: number, offset: number): void {
    if (epoch !== this.epoch || epoch !== stream.epoch) return
    this.drawn = Math.max(this.drawn, Math.min(offset, this.sent))
    this.lastDrawn = performance.now()
    this.noteBusy()
    this.fill(stream)
  }

  private noteBusy(): void {
    if (this.sent - this.drawn > BUSY) busy.set(this, performance.now())
  }
  private pass(offset: number, bytes: Buffer): void {
    this.sent += bytes.length
    this.noteBusy()
    this.send(this.epoch, offset, bytes)
  }
  private fill({ ring }: Stream): void {
    while (this.sent < ring.endOffset && this.hasRoom()) {
      const offset = this.sent
      const bytes = ring.read(offset, MAX_CHUNK)
      if (bytes) this.pass(offset, bytes)
      else {
        // What doesn't join the bytes that a view holds makes it attach again.
        this.missed = true
        this.send(this.epoch, ring.endOffset, Buffer.alloc(0))
      }
    }
  }
  private hasRoom(): boolean {
    const window = this.isAwake ? Math.max(MIN_WINDOW, WINDOW / Math.max(1, countBusy())) : MIN_WINDOW
    return !this.missed && this.sent - this.drawn < window
  }
}
