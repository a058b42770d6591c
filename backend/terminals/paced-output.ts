import { shortenOutput } from '@shared/terminals/shorten-output.ts'
import type { OutputRing } from './output-ring.ts'
import { ViewScreen } from './view-screen.ts'

/** How much of all panes may have been sent that the page has not drawn yet, and of one. */
const WINDOW = 2 * 1024 * 1024
const MAX_WINDOW = 512 * 1024
/** More than the page draws before it says so. */
const MIN_WINDOW = 64 * 1024
const MAX_CHUNK = 64 * 1024
/** Who has more than this under way shares the window with the others that do. */
const BUSY = 32 * 1024
/** A view that is further behind than this is spared lines that would only run through it. */
const FAR_BEHIND = 256 * 1024
/** A program waits for a view that is so far behind, not counting what it is spared. */
const TOO_FAR = 512 * 1024
/** A view that has drawn nothing for so long is hidden or hangs. */
const DRAWING_MS = 250

export interface ViewContent {
  /** As many lines as the view holds, or more. */
  lines: number
  /** What it was filled with. */
  seed: Buffer
}
interface Stream {
  readonly epoch: number
  readonly ring: OutputRing
}

/**
 * Everything goes to a page by one road: what one pane has under way, a key's echo in another waits for. These are the
 * busy ones, and since when.
 */
export type Road = Map<PacedOutput, number>
function countBusy(road: Road): number {
  const now = performance.now()
  for (const [pace, since] of road) if (now - since > DRAWING_MS) road.delete(pace)
  return road.size
}

/** `covered` is how many bytes of the stream the sent ones stand for. */
export type SendOutput = (epoch: number, offset: number, bytes: Buffer, covered: number) => void

/**
 * Sends one pane's output no faster than it is drawn. The program never waits for that: what is held back lies in the
 * ring, and a view for which even the ring was too short is told to fill itself anew.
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
  /** Before this place of the stream is passed, nothing can be left out. */
  private lookFrom = 0
  /** What will stand for the next bytes, which are left out. */
  private spared: { standIn: Buffer; covered: number } | null = null

  constructor(
    private readonly send: SendOutput,
    private readonly road: Road,
  ) {}

  /** Whether the view must attach again to go on. */
  get hasMissedOutput(): boolean {
    return this.missed
  }

  /** Whether the view still draws what came before, so that more would only pile up. */
  get isDrawing(): boolean {
    return this.isAwake && !this.missed && this.printed - this.nextOffset > TOO_FAR
  }
  private get nextOffset(): number {
    return this.sent + (this.spared?.covered ?? 0)
  }
  private get isAwake(): boolean {
    return performance.now() - this.lastDrawn < DRAWING_MS
  }

  /** A view holds everything up to here. Without its content it is sent every byte. */
  join(epoch: number, offset: number, content?: ViewContent): void {
    this.lines = content?.lines ?? null
    this.screen = new ViewScreen()
    if (content) this.screen.note(content.seed)
    this.lookFrom = 0
    this.spared = null
    this.epoch = epoch
    this.sent = this.drawn = this.printed = offset
    this.missed = false
    this.lastDrawn = performance.now()
  }
  /** Something new has been printed. */
  push(stream: Stream, offset: number, bytes: Buffer): void {
    if (stream.epoch !== this.epoch) this.join(stream.epoch, offset)
    this.printed = offset + bytes.length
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

  /** For what goes along with the output and can't wait for more. */
  sendNothing(): void {
    if (!this.missed && this.epoch >= 0) this.send(this.epoch, this.sent, Buffer.alloc(0), 0)
  }

  private noteBusy(): void {
    if (this.sent - this.drawn > BUSY) this.road.set(this, performance.now())
  }
  private pass(offset: number, bytes: Buffer, covered = bytes.length): void {
    this.sent += covered
    this.noteBusy()
    if (this.lines !== null) this.screen.note(bytes)
    this.send(this.epoch, offset, bytes, covered)
  }
  /** Leaves lines out of what the view has yet to be sent, also while it can take nothing: the program need not wait then. */
  private spare(ring: OutputRing): void {
    const { nextOffset, spared } = this
    const behind = ring.endOffset - nextOffset
    if (this.lines === null || behind < FAR_BEHIND || nextOffset < this.lookFrom) return
    const bytes = this.screen.scrollsThrough ? ring.read(nextOffset, behind) : null
    if (!bytes) return
    const before = spared?.standIn ?? Buffer.alloc(0)
    const { blockedAt, cut, standIn } = shortenOutput(Buffer.concat([before, bytes]), this.lines)
    // To look costs time as well.
    this.lookFrom = nextOffset + Math.max((blockedAt ?? 0) - before.length, MAX_CHUNK)
    if (cut)
      this.spared = {
        standIn: Buffer.from(standIn),
        covered: (spared?.covered ?? 0) + cut - before.length,
      }
  }
  private fill({ ring }: Stream): void {
    if (!this.missed) this.spare(ring)
    while (this.sent < ring.endOffset && this.hasRoom()) {
      const { spared } = this
      if (spared) {
        this.spared = null
        this.pass(this.sent, spared.standIn, spared.covered)
        continue
      }
      const offset = this.sent
      const bytes = ring.read(offset, MAX_CHUNK)
      if (bytes) this.pass(offset, bytes)
      else {
        // What doesn't join the bytes that a view holds makes it attach again.
        this.missed = true
        this.send(this.epoch, ring.endOffset, Buffer.alloc(0), 0)
      }
    }
  }
  private hasRoom(): boolean {
    const share = Math.min(MAX_WINDOW, WINDOW / Math.max(1, countBusy(this.road)))
    const window = this.isAwake ? Math.max(MIN_WINDOW, share) : MIN_WINDOW
    return !this.missed && this.sent - this.drawn < window
  }
}
