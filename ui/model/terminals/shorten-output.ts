const [LF, CR, ESCAPE] = [10, 13, 27]
const MAX_COLORS = 1000

/** 0: a letter or what only moves within its line. 1: the first byte of U+0080 to U+00BF. 2: an escape. 3: anything else. */
const KINDS = new Uint8Array(256)
KINDS.fill(3, 1, 32)
for (const harmless of [7, 8, 9, LF, CR]) KINDS[harmless] = 0
KINDS[ESCAPE] = 2
KINDS[127] = 3
KINDS[0xc2] = 1

/** The colours in force behind `end`; null when something before it does more than print, colour and erase lines. */
function readColors(bytes: Uint8Array, end: number): string | null {
  let colors = ''
  for (let at = 0; at < end; at++) {
    const kind = KINDS[bytes[at]!]
    if (kind === 0) continue
    if (kind === 1 && bytes[at + 1]! >= 0xa0) continue
    if (kind !== 2 || bytes[at + 1] !== 91) return null
    let last = at + 2
    while (last < end && bytes[last]! >= 48 && bytes[last]! <= 59) last++
    const final = bytes[last]
    // Cut off by the next one, which begins anew.
    if (final === ESCAPE) {
      at = last - 1
      continue
    }
    if (last >= end || (final !== 109 && final !== 75)) return null
    if (final === 109) {
      const numbers = String.fromCharCode(...bytes.subarray(at + 2, last))
      colors = /^0*(?:;|$)/.test(numbers) ? `\x1b[${numbers}m` : `${colors}\x1b[${numbers}m`
      if (colors.length > MAX_COLORS) return null
    }
    at = last
  }
  return colors
}

export interface ShortenedOutput {
  /** So much of the output is left out … */
  cut: number
  /** … and this stands for it. */
  standIn: Uint8Array
}
const ALL: ShortenedOutput = { cut: 0, standIn: new Uint8Array() }
/**
 * Leaves out lines that would only run through: behind them come so many others that a terminal keeps none of them. Null
 * when they hold something that would be missed, such as a mark or a title.
 */
export function shortenOutput(bytes: Uint8Array, lines: number): ShortenedOutput | null {
  let cut = bytes.length
  for (let n = 0; n <= lines; n++) if (cut <= 0 || (cut = bytes.lastIndexOf(LF, cut - 1)) <= 0) return ALL
  while (cut > 0 && bytes[cut - 1] !== CR) cut = bytes.lastIndexOf(LF, cut - 1)
  if (cut <= 0) return ALL
  const colors = readColors(bytes, cut + 1)
  return colors === null ? null : { cut: cut + 1, standIn: new TextEncoder().encode(`\r${colors}`) }
}

/** Whether an output that was in the middle of a sequence, or not, is so behind these bytes. */
export function endsWithinSequence(bytes: Uint8Array, before: boolean): boolean {
  const at = bytes.lastIndexOf(ESCAPE)
  if (at < 0) return before
  const kind = bytes[at + 1]
  if (kind === undefined) return true
  const rest = bytes.subarray(at + 2)
  if (kind === 91) return !rest.some(byte => byte >= 64 && byte < 127)
  if (kind === 93) return !rest.includes(7)
  // Other texts for the terminal end by an escape alone, and a few sequences have a byte between.
  return 'PX^_'.includes(String.fromCharCode(kind)) || (kind >= 32 && kind < 48 && !rest.length)
}
