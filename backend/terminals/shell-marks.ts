/**
 * An invisible mark in a shell's output, printed by Orvo's start-up files (see `shell-integration.ts`). It consists of a letter
 * and data.
 */
export interface ShellMark {
  letter: string
  rest: string
  /** Position of the mark in the output that `push` returns. */
  start: number
  end: number
}

const START = Buffer.from('\x1b]633;')
const BELL = 7
/**
 * Letter of marks that contain a line of bash's history as it is. Such a line may contain a bell, which ends other marks. So this
 * one ends with the key and a bell.
 */
const HISTORY = 'H'.charCodeAt(0)
const MAX_MARK = 64 * 1024
/**
 * How many characters of the key have to stand at the end of a chunk for them to be held back. Fewer are probably a coincidence.
 */
const MIN_PIECE = 6
const NOTHING = Buffer.alloc(0)

/**
 * Adds the time to a mark if the shell can't tell it, and escapes line breaks and a line of the history. `mark` has one character
 * for each byte.
 */
function complete(mark: string): string {
  if (mark.startsWith('H')) {
    const line = mark.slice(2).replaceAll('\r\n', '\n')
    return `${mark[1]};${escapeMarkText(line.replace(/^\s*\d+\*?\s*|\n$/g, ''))}`
  }
  if (mark.startsWith('P')) return mark.replace(/[\r\n]+/g, ' ')
  if (!/^[CD]/.test(mark) || /;OrvoTime=\d/.test(mark)) return mark
  return `${mark.replace(';OrvoTime=', '')};OrvoTime=${Date.now()}`
}

/**
 * Finds a shell's marks in its output, however that is divided into chunks. Any program can print text that looks like a mark, so
 * only marks with the shell's secret key count. The key is removed from the output.
 */
export class ShellMarkReader {
  private held = NOTHING
  private readonly key: Buffer
  private readonly lineEnd: Buffer
  private readonly opening: string
  /** Texts that a chunk may cut off at its end. Each with its shortest beginning for which the next chunk is awaited. */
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

  /** Returns the output without the key. If a mark may begin at the end, that part is held back until the rest arrives. */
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

  /**
   * Returns how much of the key is at the beginning of this chunk, if its first characters were already returned with the last
   * one.
   */
  private findRest(bytes: Buffer): number {
    const head = bytes.toString('latin1', 0, this.key.length)
    const key = this.key.toString()
    for (let gone = 1; gone < MIN_PIECE; gone++)
      if (head.startsWith(key.slice(gone))) return key.length - gone
    return 0
  }
  /** Returns how many bytes at the end may be the beginning of a mark or of the key. */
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
  return text
    .replaceAll('\\', '\\\\')
    .replace(/[;\n\x1b\x07]/g, letter => `\\x${letter.charCodeAt(0).toString(16).padStart(2, '0')}`)
}
