import type { FailedReply } from './errors.ts'

/** Messages between host and backend, each a line of JSON. */
export interface InvokeFrame {
  id: string
  kind: 'invoke'
  name: string
  payload: unknown
}
export interface FocusFrame {
  kind: 'focus'
  focused: boolean
}
export type HostFrame = InvokeFrame | FocusFrame

export type Reply = { result: unknown } | FailedReply
export type ReplyFrame = { id: string } & Reply
export interface EventFrame {
  /** Number of bytes that follow the line: the payload's `data`. Always the first field. */
  bytes?: number
  type: 'event'
  event: string
  payload: unknown
}

/**
 * Splits a byte stream into lines at LF, CR LF or a lone CR. Node's own line reader also splits at U+2028, which may occur in
 * JSON.
 */
export class LineSplitter {
  private readonly decoder = new TextDecoder()
  private pieces: string[] = []
  private endedWithCarriageReturn = false

  constructor(private readonly onLine: (line: string) => void) {}

  push(bytes: Uint8Array): void {
    this.take(this.decoder.decode(bytes, { stream: true }))
  }

  /** Emits a last line without a line feed. */
  end(): void {
    this.take(this.decoder.decode())
    if (this.pieces.length) this.emit('')
  }

  private take(text: string): void {
    let start = this.endedWithCarriageReturn && text.startsWith('\n') ? 1 : 0
    if (text) this.endedWithCarriageReturn = text.endsWith('\r')
    for (let i = start; i < text.length; i++) {
      const code = text.charCodeAt(i)
      if (code !== 10 && code !== 13) continue
      this.emit(text.slice(start, i))
      if (code === 13 && text.charCodeAt(i + 1) === 10) i++
      start = i + 1
    }
    if (start < text.length) this.pieces.push(text.slice(start))
  }

  private emit(rest: string): void {
    const line = this.pieces.length ? this.pieces.join('') + rest : rest
    this.pieces = []
    this.onLine(line)
  }
}

/** The parts of an event to write to the stream. */
export function encodeEvent(event: string, payload: unknown): (string | Uint8Array)[] {
  const { data, ...rest } = (payload ?? {}) as { data?: unknown }
  const frame: EventFrame = { type: 'event', event, payload }
  if (!(data instanceof Uint8Array)) return [`${JSON.stringify(frame)}\n`]
  return [`${JSON.stringify({ bytes: data.length, ...frame, payload: rest })}\n`, data]
}

const LINE_FEED = 10
const NO_BYTES = new Uint8Array()
/** Splits the backend's output into lines and their binary data. The data is passed on without being decoded. */
export class BackendFrameReader {
  private readonly decoder = new TextDecoder()
  private held: Uint8Array[] = []
  private heldSize = 0
  private line: string | null = null
  /** Number of bytes to wait for; 0 while reading a line. */
  private wanted = 0

  constructor(private readonly onFrame: (line: string, data?: Uint8Array) => void) {}

  push(chunk: Uint8Array): void {
    this.held.push(chunk)
    this.heldSize += chunk.length
    if (this.wanted ? this.heldSize < this.wanted : !chunk.includes(LINE_FEED)) return
    const bytes = this.held.length > 1 ? joinBytes(this.held, this.heldSize) : chunk
    let start = 0
    for (;;) {
      if (this.line !== null) {
        if (bytes.length - start < this.wanted) break
        const { line } = this
        const data = bytes.subarray(start, (start += this.wanted))
        this.line = null
        this.wanted = 0
        this.onFrame(line, data)
      }
      const end = bytes.indexOf(LINE_FEED, start)
      if (end < 0) break
      const line = this.decoder.decode(bytes.subarray(start, end))
      start = end + 1
      const size = /^\{"bytes":(\d+)/.exec(line)?.[1]
      if (size === undefined) this.onFrame(line)
      else {
        this.line = line
        this.wanted = Number(size)
      }
    }
    const rest = start < bytes.length ? bytes.subarray(start) : NO_BYTES
    this.held = rest.length ? [rest] : []
    this.heldSize = rest.length
  }
  /** Emits a last line without a line feed. */
  end(): void {
    if (this.line === null && this.heldSize)
      this.onFrame(this.decoder.decode(joinBytes(this.held, this.heldSize)))
  }
}
function joinBytes(parts: readonly Uint8Array[], size: number): Uint8Array {
  const whole = new Uint8Array(size)
  let at = 0
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
}
