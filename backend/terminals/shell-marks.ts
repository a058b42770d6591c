/** What the shell integration reports: OSC 633 with a letter, and what stands behind it. */
export interface ShellMark {
  letter: string
  rest: string
  /** Its place in the output that is handed on, from the first byte of that. */
  start: number
  end: number
}

const START = Buffer.from('\x1b]633;')
const BELL = 7
/** Begins a line of bash's history, as it stands there. Only another key and a bell end it. */
const HISTORY = 'H'.charCodeAt(0)
const MAX_MARK = 64 * 1024
/** So much of a key at the end of a chunk is no accident. */
const MIN_PIECE = 6
const NOTHING = Buffer.alloc(0)

/** What everybody reads of a mark, as one letter a byte: some shells can't tell the time, or write a line so that it fits in. */
function complete(mark: string): string {
  if (mark.startsWith('H')) {
    const line = mark.slice(2).replaceAll('\r\n', '\n')
    return `${mark[1]};${escapeMarkText(line.replace(/^\s*\d+\*?\s*|\n$/g, ''))}`
  }
  if (!/^[CD]/.test(mark) || /;OrvoTime=\d/.test(mark)) return mark
  return `${mark.replace(';OrvoTime=', '')};OrvoTime=${Date.now()}`
}

/**
 * Finds a shell's marks in its output, wherever that is cut. Anything that is printed can look like a mark; only the
 * shell knows the key that stands in its own. Nobody behind us gets to see the key.
 */
export class ShellMarkReader {
  private held = NOTHING
  private readonly key: Buffer
  private readonly lineEnd: Buffer
  private readonly opening: string
  /** What is looked for at the end of a chunk, and what of it is enough to wait for more. */
  private readonly beginnings: [whole: string, beginning: string][]

  constructor(
    key: string,
    private readonly onMark: (mark: ShellMark) => void,
  ) {
    this.key = Buffer.from(key)
    this.lineEnd = Buffer.from(`${key}\x07`)
    this.opening = START.toString() + key
    this.beginnings = [
      [this.opening, this.opening[0]!],
      [key, key.slice(0, MIN_PIECE)],
    ]
  }

  /** Answers the output without the key. What may be the beginning of a mark waits for the rest. */
  push(chunk: Buffer): Buffer {
    const bytes = this.held.length ? Buffer.concat([this.held, chunk]) : chunk
    const parts: Buffer[] = []
    let size = 0
    let from = this.held.length ? 0 : this.findRest(bytes)
    let end = bytes.length
    for (let at = bytes.indexOf(this.key); at >= 0; at = bytes.indexOf(this.key, from)) {
      const behind = at + this.key.length
      const start = at - START.length
      size += at - from
      if (start < from || !bytes.subarray(start, at).equals(START)) {
        parts.push(bytes.subarray(from, at))
        from = behind
        continue
      }
      const stop = bytes.indexOf(bytes[behind] === HISTORY ? this.lineEnd : BELL, behind)
      if (stop < 0 && bytes.length - at < MAX_MARK) {
        end = start
        break
      }
      parts.push(bytes.subarray(from, at))
      from = behind
      if (stop < 0) continue
      const mark = Buffer.from(complete(bytes.toString('latin1', behind, stop)), 'latin1')
      parts.push(mark)
      from = bytes.indexOf(BELL, stop)
      const text = mark.toString()
      const begins = size - START.length
      size += mark.length
      this.onMark({ letter: text[0] ?? '', rest: text.slice(2), start: begins, end: size + 1 })
    }
    if (end === bytes.length) end -= this.findPiece(bytes.subarray(from))
    this.held = end < bytes.length ? Buffer.from(bytes.subarray(end)) : NOTHING
    const last = bytes.subarray(from, end)
    return parts.length ? Buffer.concat([...parts, last]) : last
  }

  /** How long the rest of a key is whose first letters have gone out. */
  private findRest(bytes: Buffer): number {
    const head = bytes.toString('latin1', 0, this.key.length)
    const key = this.key.toString()
    for (let gone = 1; gone < MIN_PIECE; gone++)
      if (head.startsWith(key.slice(gone))) return key.length - gone
    return 0
  }
  /** How many bytes at the end may go on as a mark or as the key. */
  private findPiece(bytes: Buffer): number {
    const tail = bytes.toString('latin1', Math.max(0, bytes.length - this.opening.length + 1))
    for (const [whole, beginning] of this.beginnings) {
      const at = tail.lastIndexOf(beginning)
      if (at >= 0 && whole.startsWith(tail.slice(at))) return tail.length - at
    }
    return 0
  }
}

function escapeMarkText(text: string): string {
  return (
    text
      .replaceAll('\\', '\\\\')
      // eslint-disable-next-line no-control-regex
      .replace(/[;\n\x1b\x07]/g, letter => `\\x${letter.charCodeAt(0).toString(16).padStart(2, '0')}`)
  )
}
/** Texts in marks write what would end the mark as `\x` and two digits. */
export function unescapeMarkText(text: string): string {
  return text.replace(/\\(?:x([\da-f]{2})|\\)/gi, (_, hex?: string) =>
    hex ? String.fromCharCode(parseInt(hex, 16)) : '\\',
  )
}
