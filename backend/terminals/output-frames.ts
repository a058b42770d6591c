const FRAME_MS = 8
const MAX_CHUNK = 64 * 1024

/** Sends a program's output in a few large messages instead of many small ones. The echo of a typed key isn't delayed by that. */
export class OutputFrames {
  private pieces: Buffer[] = []
  private size = 0
  private lastSent = -Infinity
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly send: (bytes: Buffer) => void) {}

  push(bytes: Buffer): void {
    this.pieces.push(bytes)
    this.size += bytes.length
    if (this.size >= MAX_CHUNK || performance.now() - this.lastSent >= FRAME_MS) this.flush()
    else this.timer ??= setTimeout(() => this.flush(), FRAME_MS)
  }
  flush(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    if (!this.size) return
    const bytes = this.pieces.length === 1 ? this.pieces[0]! : Buffer.concat(this.pieces)
    this.pieces = []
    this.size = 0
    this.lastSent = performance.now()
    this.send(bytes)
  }
}
