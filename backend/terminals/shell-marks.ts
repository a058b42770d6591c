/** Mark of the shell integration: OSC 633 with a letter and data. */
export interface ShellMark {
  letter: string
  rest: string
  /** Offset in the output that `push` returns. */
  start: number
  end: number
}

const START = Buffer.from('\x1b]633;')
const BELL = 7
/** Begins a raw line of bash's history. The line may contain a bell, so only the key and a bell end it. */
const HISTORY = 'H'.charCodeAt(0)
const MAX_MARK = 64 * 1024
/** If a chunk ends with so many characters of the key, they are held back. Fewer are probably a coincidence. */
const MIN_PIECE = 6
const NOTHING = Buffer.alloc(0)

/** Adds the time to marks of shells that can't tell it, and escapes a raw history line. `mark` has one character per byte. */
function complete(mark: string): string {
  if (mark.startsWith('H')) {
    const line = mark.slice(2).replaceAll('\r\n', '\n')
    return `${mark[1]};${escapeMarkText(line.replace(/^\s*\d+\*?\s*|\n$/g, ''))}`
  }
  if (!/^[CD]/.test(mark) || /;OrvoTime=\d/.test(mark)) return mark
  return `${mark.replace(';OrvoTime=', '')};OrvoTime=${Date.now()}`
}

/**
 * Finds a shell's marks in its output, wherever that is cut into chunks. Any program can print text that looks like a mark,
 * so only those with the shell's key count. The key is removed from the output.
 */
export class ShellMarkReader {
  private held = NOTHING
  private readonly key: Buffer
  private readonly lineEnd: Buffer
  private readonly opening: string
  /** Texts to look for at the end of a chunk, each with the part that is enough to wait for the next chunk. */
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

  /** Returns the output without the key. A possible beginning of a mark is held back until the rest arrives. */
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

  /** Length of the rest of a key whose first characters were already returned. */
  private findRest(bytes: Buffer): number {
    const head = bytes.toString('latin1', 0, this.key.length)
    const key = this.key.toString()
    for (let gone = 1; gone < MIN_PIECE; gone++)
      if (head.startsWith(key.slice(gone))) return key.length - gone
    return 0
  }
  /** Number of bytes at the end that may be the beginning of a mark or of the key. */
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
/** Marks contain special characters as `\x` and two digits, because some would end the mark. */
export function unescapeMarkText(text: string): string {
  return text.replace(/\\(?:x([\da-f]{2})|\\)/gi, (_, hex?: string) =>
    hex ? String.fromCharCode(parseInt(hex, 16)) : '\\',
  )
}
