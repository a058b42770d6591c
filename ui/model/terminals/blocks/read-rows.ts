import type { IBuffer, Terminal } from '@xterm/headless'
import type { PackedRows } from './packed-rows.ts'

/** Internal fields of xterm's cells with colours and flags, which its API doesn't offer. */
interface CellWords {
  fg: number
  bg: number
}
/** Flag for extended attributes such as links and kinds of underlines, which make no difference here. */
const EXTENDED = 0x10000000

const INVERSE = 0x4000000

let codes = new Uint16Array(1024)
/** Takes rows of any length, unlike `String.fromCharCode`. A single letter can have thousands of accents. */
const decoder = new TextDecoder('utf-16le', { ignoreBOM: true })

/**
 * Reads rows of the normal screen, or of another, and divides those that are wider than `cols`. With `dropsBlankTails`, a line padded
 * with spaces for a wider terminal takes only one row.
 */
export function readRows(
  terminal: Terminal,
  from = 0,
  to = terminal.buffer.normal.length,
  dropsBlankTails = false,
  buffer: IBuffer = terminal.buffer.normal,
  cols = terminal.cols,
): PackedRows {
  const cell = buffer.getNullCell()
  const words = cell as unknown as CellWords
  const texts: string[] = []
  const count = Math.max(0, to - from)
  const most = count * Math.ceil(terminal.cols / cols)
  const ends = new Uint32Array(most)
  const runEnds = new Uint32Array(most)
  const wrapped = new Uint8Array(most)
  const runs: number[] = []
  let total = 0
  let index = 0
  let line = buffer.getLine(from)
  for (let at = 0; at < count; at++) {
    const next = buffer.getLine(from + at + 1)
    let extent = terminal.cols
    if (!next?.isWrapped)
      for (; extent > 0; extent--) {
        line!.getCell(extent - 1, cell)
        if (cell.getCode() || !cell.getWidth() || cell.getBgColorMode() || cell.isInverse()) break
      }
    let end = 0
    do {
      const begin = end
      end = Math.min(extent, begin + cols)
      const firstRun = runs.length
      let length = 0
      let [start, fg, bg] = [0, 0, 0]
      for (let x = begin; x < end; x++) {
        line!.getCell(x, cell)
        if (!cell.getWidth()) continue
        const ground = words.bg & ~EXTENDED
        if (words.fg !== fg || ground !== bg || !length) {
          if (length) runs.push(start, length, fg, bg)
          start = length
          fg = words.fg
          bg = ground
        }
        const letters = cell.getChars() || ' '
        if (length + letters.length > codes.length) {
          const wider = new Uint16Array(codes.length * 2 + letters.length)
          wider.set(codes)
          codes = wider
        }
        for (let letter = 0; letter < letters.length; letter++) codes[length++] = letters.charCodeAt(letter)
      }
      if (length) runs.push(start, length, fg, bg)
      const isTail = dropsBlankTails && line!.isWrapped && !next?.isWrapped
      if (isTail && isUnseen(length, runs.slice(firstRun))) {
        runs.length = firstRun
        continue
      }
      // A string concatenated letter by letter would take ten times the memory.
      texts.push(decoder.decode(codes.subarray(0, length)))
      total += length
      ends[index] = total
      runEnds[index] = runs.length / 4
      wrapped[index] = Number(begin > 0 || line!.isWrapped)
      index++
    } while (end < extent)
    line = next
  }
  return {
    text: texts.join(''),
    ends: ends.slice(0, index),
    runs: Int32Array.from(runs),
    runEnds: runEnds.slice(0, index),
    wrapped: wrapped.slice(0, index),
  }
}
const isUnseen = (length: number, runs: readonly number[]): boolean =>
  codes.subarray(0, length).every(code => code === 32) &&
  runs.every((word, at) => (at % 4 === 3 ? !word : at % 4 !== 2 || !(word & INVERSE)))

export function countUsedRows({ buffer, cols }: Terminal): number {
  const { normal } = buffer
  const cell = normal.getNullCell()
  for (let row = normal.length; row > 0; row--) {
    const line = normal.getLine(row - 1)!
    if (line.isWrapped || line.translateToString(true, 0, cols).trim()) return row
    // Coloured spaces count as content, because programs draw bars and colour samples with them.
    for (let x = 0; x < cols; x++) {
      line.getCell(x, cell)
      if (cell.getBgColorMode() || cell.isInverse()) return row
    }
  }
  return 0
}

/**
 * Reads the alternate screen if a program has ended without leaving it, by a crash or with a lost connection. The reason stands
 * there, before the cursor.
 */
export function readLeftScreen(terminal: Terminal, cols = terminal.cols): PackedRows[] {
  const { active } = terminal.buffer
  if (active.type === 'normal') return []
  // After a change of size, the alternate screen can have lines above it, too.
  const { baseY } = active
  let end = baseY + active.cursorY + Number(active.cursorX > 0)
  while (end > baseY && !active.getLine(end - 1)!.translateToString(true)) end--
  return [readRows(terminal, baseY, end, false, active, cols)]
}
