const [LF, CR, ESCAPE] = [10, 13, 27]
const MAX_COLORS = 1000

/** 0: a letter or what only moves within its line. 1: the first byte of U+0080 to U+00BF. 2: an escape. 3: anything else. */
const KINDS = new Uint8Array(256)
KINDS.fill(3, 1, 32)
for (const harmless of [7, 8, 9, LF, CR]) KINDS[harmless] = 0
KINDS[ESCAPE] = 2
KINDS[127] = 3
KINDS[0xc2] = 1

/** "ESC [ 0 m" and "ESC [ 0 ; 1 m" begin anew, as without the zeros. */
function isReset(bytes: Uint8Array, from: number, end: number): boolean {
  let at = from
  while (at < end && bytes[at] === 48) at++
  return at === end || bytes[at] === 59
}

/** The colours in force behind `end`, or the place before it where something does more than print, colour and erase lines. */
function readColors(bytes: Uint8Array, end: number): string | number {
  let resetAt = 0
  for (let at = 0; at < end; at++) {
    const kind = KINDS[bytes[at]!]
    if (kind === 0) continue
    if (kind === 1 && bytes[at + 1]! >= 0xa0) continue
    if (kind !== 2 || bytes[at + 1] !== 91) return at
    const from = at
    at += 2
    while (at < end && bytes[at]! >= 48 && bytes[at]! <= 59) at++
    const final = bytes[at]
    if (final === 109) {
      if (isReset(bytes, from + 2, at)) resetAt = from
    } else if (final === ESCAPE) {
      // Cut off by the next one, which begins anew.
      at--
    } else if (at >= end || final !== 75) return from
  }
  return joinColors(bytes, resetAt, end) ?? end
}
/** Each sequence once, where it stands last: what it sets has been set by then. Null when they are too many. */
function joinColors(bytes: Uint8Array, start: number, end: number): string | null {
  /** By its letters as the digits of a number, for which no text has to be made. */
  const seen = new Set<number>()
  let colors = ''
  for (let at = end; at > start;) {
    at = bytes.lastIndexOf(ESCAPE, at - 1)
    if (at < start) break
    let last = at + 2
    let name = 0
    for (; bytes[last]! >= 48 && bytes[last]! <= 59; last++) name = name * 13 + bytes[last]! - 47
    // A longer name would no longer be exact.
    if (bytes[last] !== 109 || (last - at < 15 && seen.has(name))) continue
    seen.add(name)
    colors = String.fromCharCode(...bytes.subarray(at, last + 1)) + colors
    if (colors.length > MAX_COLORS) return null
  }
  return colors
}

export interface ShortenedOutput {
  /** So much of the output is left out … */
  cut: number
  /** … and this stands for it. */
  standIn: Uint8Array
  /** Here stands something that would be missed, such as a mark or a title; before it was passed nothing can be left out. */
  blockedAt: number | null
}
const NOTHING: ShortenedOutput = { cut: 0, standIn: new Uint8Array(), blockedAt: null }

/**
 * Leaves out lines that would only run through: behind them come so many others that a terminal keeps none of them. It ends
 * up as if it had been given all.
 */
export function shortenOutput(bytes: Uint8Array, lines: number): ShortenedOutput {
  let cut = bytes.length
  for (let n = 0; n <= lines; n++) if (cut <= 0 || (cut = bytes.lastIndexOf(LF, cut - 1)) <= 0) return NOTHING
  while (cut > 0 && bytes[cut - 1] !== CR) cut = bytes.lastIndexOf(LF, cut - 1)
  if (cut <= 0) return NOTHING
  const colors = readColors(bytes, cut + 1)
  if (typeof colors === 'number') return { ...NOTHING, blockedAt: colors }
  return { cut: cut + 1, standIn: new TextEncoder().encode(`\r${colors}`), blockedAt: null }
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
