import type { ServerResponse } from 'node:http'
import { JsonText } from './json-text.ts'
import type { HostPost } from './page-transport.ts'

/** Limits of buffered messages: for a connected page, in case its connection breaks, and for one that isn't connected yet. */
const KEPT = { listening: 8 << 20, away: 64 << 20 }

/** Ordered message stream from the host to one loaded page. Messages are buffered until the page has received them. */
export class PageLink {
  private frames: Buffer[] = []
  private keptBytes = 0
  /** Number of the oldest buffered frame. */
  private first = 0
  private response: ServerResponse | null = null

  constructor(readonly page: string) {}

  send(message: HostPost): void {
    const frame = encodeFrame(message)
    this.frames.push(frame)
    this.keptBytes += frame.length
    this.response?.write(frame)
    // A page that doesn't read its messages must not fill the host's memory.
    if ((this.response?.writableLength ?? 0) > KEPT.away + frame.length) this.response!.destroy()
    const limit = this.response ? KEPT.listening : KEPT.away
    while (this.keptBytes > limit && this.frames.length > 1) {
      this.keptBytes -= this.frames.shift()!.length
      this.first++
    }
  }

  /** Connects the page, which has received the first `from` frames. False if frames that it lacks were dropped. */
  open(response: ServerResponse, from: number): boolean {
    if (from < this.first) return false
    this.response?.end()
    this.response = response
    response.on('close', () => {
      if (this.response === response) this.response = null
    })
    response.writeHead(200, {
      'content-type': 'application/octet-stream',
      'cache-control': 'no-store',
      'access-control-allow-origin': '*',
      'cross-origin-resource-policy': 'cross-origin',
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

/**
 * A frame contains its length and its JSON text. If the last argument is binary, the length's top bit is set, and the frame
 * contains the text's length, the text and the bytes.
 */
function encodeFrame(message: HostPost): Buffer {
  const bytes = 'channel' in message ? message.args.at(-1) : null
  if (!('channel' in message) || !(bytes instanceof Uint8Array)) {
    const text = Buffer.from(encodeText(message))
    const frame = Buffer.allocUnsafe(4 + text.length)
    frame.writeUInt32BE(text.length)
    frame.set(text, 4)
    return frame
  }
  const text = Buffer.from(JSON.stringify({ ...message, args: message.args.slice(0, -1) }))
  const frame = Buffer.allocUnsafe(8 + text.length + bytes.length)
  frame.writeUInt32BE(0x8000_0000 + frame.length - 4)
  frame.writeUInt32BE(text.length, 4)
  frame.set(text, 8)
  frame.set(bytes, 8 + text.length)
  return frame
}
function encodeText(message: HostPost): string {
  return 'result' in message && message.result instanceof JsonText
    ? `{"id":${message.id},"result":${message.result.text}}`
    : JSON.stringify(message)
}
