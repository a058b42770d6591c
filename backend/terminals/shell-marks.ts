/** What the shell integration reports: OSC 633 with a letter, and what stands behind it. */
export interface ShellMark {
  letter: string
  rest: string
}

const START = Buffer.from('\x1b]633;')
const BELL = 7
const MAX_MARK = 64 * 1024

/** Finds the marks in a stream, wherever it is cut. */
export class ShellMarkScanner {
  private held: Buffer | null = null

  constructor(private readonly onMark: (mark: ShellMark) => void) {}

  push(chunk: Buffer): void {
    const bytes = this.held ? Buffer.concat([this.held, chunk]) : chunk
    this.held = null
    let from = 0
    for (;;) {
      const start = bytes.indexOf(START, from)
      if (start < 0) break
      const end = bytes.indexOf(BELL, start)
      if (end < 0) {
        if (bytes.length - start < MAX_MARK) this.held = Buffer.from(bytes.subarray(start))
        return
      }
      const text = bytes.toString('utf8', start + START.length, end)
      this.onMark({ letter: text[0] ?? '', rest: text.slice(2) })
      from = end + 1
    }
    // The beginning of a mark may stand at the very end.
    const escape = bytes.lastIndexOf(0x1b)
    if (escape >= from && bytes.length - escape < START.length && START.indexOf(bytes.subarray(escape)) === 0)
      this.held = Buffer.from(bytes.subarray(escape))
  }
}

/** Texts in marks write what would end the mark as `\x` and two digits. */
export function unescapeMarkText(text: string): string {
  return text.replace(/\\(?:x([\da-f]{2})|\\)/gi, (_, hex?: string) =>
    hex ? String.fromCharCode(parseInt(hex, 16)) : '\\',
  )
}
