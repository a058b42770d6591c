const [LF, CR, ESCAPE] = [10, 13, 27]
const MAX_COLORS = 1000
const encoder = new TextEncoder()

/** Kinds of bytes. 0: text, or a movement within the line. 1: first byte of U+0080 to U+00BF. 2: escape. 3: anything else. */
const KINDS = new Uint8Array(256)
KINDS.fill(3, 1, 32)
for (const harmless of [7, 8, 9, LF, CR]) KINDS[harmless] = 0
KINDS[ESCAPE] = 2
KINDS[127] = 3
KINDS[0xc2] = 1

/** Whether a colour sequence starts with a reset, as "ESC [ 0 m" and "ESC [ 0 ; 1 m" do. */
function isReset(bytes: Uint8Array, from: number, end: number): boolean {
  let at = from
  while (at < end && bytes[at] === 48) at++
  return at === end || bytes[at] === 59
}

/** Position of something that does more than print, colour and erase lines; null if there is nothing like that before `end`. */
function findOther(bytes: Uint8Array, end: number): number | null {
  for (let at = 0; at < end; at++) {
    const byte = bytes[at]!
    if (byte >= 32 && byte < 127) continue
    const kind = KINDS[byte]
    if (kind === 0) continue
    if (kind === 1 && bytes[at + 1]! >= 0xa0) continue
    if (kind !== 2 || bytes[at + 1] !== 91) return at
    const from = at
    at += 2
    while (at < end && bytes[at]! >= 48 && bytes[at]! <= 59) at++
    const final = bytes[at]
    // A sequence may be interrupted by the next one, whose first byte is read again.
    if (final === ESCAPE) at--
    else if (at >= end || (final !== 109 && final !== 75)) return from
  }
  return null
}
/** The colours in effect at the end: the sequences since the last reset, each only once. Null if there are too many. */
function joinColors(bytes: Uint8Array): string | null {
  /** The parameters of each sequence as a number, which avoids creating strings. */
  const seen = new Set<number>()
  let colors = ''
  for (let at = bytes.lastIndexOf(ESCAPE); at >= 0; at = at ? bytes.lastIndexOf(ESCAPE, at - 1) : -1) {
    let last = at + 2
    let name = 0
    for (; bytes[last]! >= 48 && bytes[last]! <= 59; last++) name = name * 13 + bytes[last]! - 47
    // With more characters the number would no longer be exact.
    if (bytes[last] !== 109 || bytes[at + 1] !== 91 || (last - at < 15 && seen.has(name))) continue
    seen.add(name)
    colors = String.fromCharCode(...bytes.subarray(at, last + 1)) + colors
    if (colors.length > MAX_COLORS) return null
    if (isReset(bytes, at + 2, last)) break
  }
  return colors
}
export const readLastColors = (bytes: Uint8Array): string => joinColors(bytes) ?? ''

export interface ShortenedOutput {
  cut: number
  /** Replaces the first `cut` bytes. */
  standIn: Uint8Array
  /** Position of something that can't be left out, such as a mark or a title. The output can only be shortened after it. */
  blockedAt: number | null
}
const NOTHING: ShortenedOutput = { cut: 0, standIn: new Uint8Array(), blockedAt: null }

/** Last letters of sequences that move the cursor or the text of the screen, other than along the line. */
const MOVES = new Set(Array.from('ABEFHLMSTdfru', letter => letter.charCodeAt(0)))
/** Whether an output goes back to earlier lines, as a progress bar of several lines does. Its line breaks then scroll less. */
export function movesUp(bytes: Uint8Array): boolean {
  for (let at = bytes.indexOf(ESCAPE); at >= 0; at = bytes.indexOf(ESCAPE, at + 1)) {
    // "ESC M" moves up, and "ESC 8" back to a saved place.
    if (bytes[at + 1] === 77 || bytes[at + 1] === 56) return true
    if (bytes[at + 1] !== 91) continue
    let last = at + 2
    while (bytes[last]! >= 48 && bytes[last]! <= 59) last++
    if (MOVES.has(bytes[last]!)) return true
  }
  return false
}
/** Whether an output goes back and writes in the same place again, as progress bars do. */
export function overwritesLines(output: Uint8Array): boolean {
  for (let at = output.indexOf(CR); at >= 0; at = output.indexOf(CR, at + 1))
    if (output[at + 1]! > CR) return true
  return movesUp(output)
}

/**
 * Leaves out lines that would scroll out of the terminal's buffer anyway. The terminal looks the same as with the complete
 * output.
 */
export function shortenOutput(bytes: Uint8Array, lines: number): ShortenedOutput {
  let cut = bytes.length
  for (let n = 0; n <= lines; n++) if (cut <= 0 || (cut = bytes.lastIndexOf(LF, cut - 1)) <= 0) return NOTHING
  while (cut > 0 && bytes[cut - 1] !== CR) cut = bytes.lastIndexOf(LF, cut - 1)
  if (cut <= 0) return NOTHING
  const blockedAt = findOther(bytes, cut + 1)
  if (blockedAt !== null) return { ...NOTHING, blockedAt }
  const colors = joinColors(bytes.subarray(0, cut + 1))
  if (colors === null) return { ...NOTHING, blockedAt: cut + 1 }
  if (movesUp(bytes.subarray(cut))) return NOTHING
  return { cut: cut + 1, standIn: encoder.encode(`\r${colors}`), blockedAt: null }
}

/** Whether the output ends within an escape sequence. `before` tells whether it was in one before these bytes. */
export function endsWithinSequence(bytes: Uint8Array, before: boolean): boolean {
  const at = bytes.lastIndexOf(ESCAPE)
  if (at < 0) return before
  const kind = bytes[at + 1]
  if (kind === undefined) return true
  const rest = bytes.subarray(at + 2)
  if (kind === 91) return !rest.some(byte => byte >= 64 && byte < 127)
  if (kind === 93) return !rest.includes(7)
  // Strings of the kinds P, X, ^ and _ end only with an escape, and some sequences have an intermediate byte.
  return 'PX^_'.includes(String.fromCharCode(kind)) || (kind >= 32 && kind < 48 && !rest.length)
}

/** Returns how much of an output can be read on its own: everything but a character or escape sequence that isn't complete yet. */
export function completeLength(bytes: Uint8Array): number {
  const { length } = bytes
  // A longer sequence is no reason to wait, as it may never end.
  const end = bytes.subarray(-4096)
  if (endsWithinSequence(end, false)) return length - end.length + end.lastIndexOf(ESCAPE)
  let last = length - 1
  // The further bytes of a character in UTF-8 begin with the bits 10.
  while (last > length - 4 && bytes[last]! >> 6 === 2) last--
  const first = bytes[last]!
  const size = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : first >= 0xc0 ? 2 : 1
  return last + size > length ? last : length
}
