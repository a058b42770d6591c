import type { ServerResponse } from 'node:http'
import type { HostPost } from './page-transport.ts'

const KEPT_BYTES = 8 * 1024 * 1024

/** The ordered road from the host to one loaded page: frames wait until the page has fetched them. */
export class PageLink {
  private frames: Buffer[] = []
  private keptBytes = 0
  /** Number of the first frame that is still here. */
  private first = 0
  private response: ServerResponse | null = null

  constructor(readonly page: string) {}

  send(message: HostPost): void {
    const text = Buffer.from(JSON.stringify(message))
    const frame = Buffer.allocUnsafe(4 + text.length)
    frame.writeUInt32BE(text.length)
    text.copy(frame, 4)
    this.frames.push(frame)
    this.keptBytes += frame.length
    this.response?.write(frame)
    if (!this.response) return
    while (this.keptBytes > KEPT_BYTES && this.frames.length > 1) {
      this.keptBytes -= this.frames.shift()!.length
      this.first++
    }
  }

  /** The page listens, having taken the first `from` frames. False when some of what it lacks is gone. */
  open(response: ServerResponse, from: number): boolean {
    if (from < this.first) return false
    this.response?.end()
    this.response = response
    response.on('close', () => {
      if (this.response === response) this.response = null
    })
    response.flushHeaders()
    for (const frame of this.frames.slice(from - this.first)) response.write(frame)
    return true
  }

  close(): void {
    this.response?.end()
    this.frames = []
  }
}
