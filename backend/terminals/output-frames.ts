const FRAME_MS = 8
const MAX_CHUNK = 64 * 1024

/** Combines the many small pieces of a program's output into few messages, without delaying the echo of a typed key. */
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
