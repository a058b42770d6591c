/** What host and backend say to each other, one JSON object a line. */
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

export type ReplyFrame = { id: string; result: unknown } | { id: string; error: string }
export interface EventFrame {
  type: 'event'
  event: string
  payload: unknown
}
export type BackendFrame = ReplyFrame | EventFrame

/**
 * Cuts a byte stream into lines at LF, CR LF or a lone CR. Node's own line reader also cuts at U+2028, which JSON
 * leaves as it is inside texts.
 */
export class LineSplitter {
  private readonly decoder = new TextDecoder()
  private pieces: string[] = []
  private endedWithCarriageReturn = false

  constructor(private readonly onLine: (line: string) => void) {}

  push(bytes: Uint8Array): void {
    this.take(this.decoder.decode(bytes, { stream: true }))
  }

  /** Hands on a last line that has no end. */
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
