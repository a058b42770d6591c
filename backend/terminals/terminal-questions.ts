const ESCAPE = 0x1b
/** Matches queries of programs to the terminal: about device attributes, status and cursor, modes, colours, and names. */
const QUESTION =
  /^\x1b(?:\[(?:[>=?]?[\d;]*c|\??[56]n|\?[\d;]*\$p|>[\d;]*q|1[48]t)|\][\d;]*\?(?:\x07|\x1b\\)|P[+$]q[^\x1b]*\x1b\\)/
/** Bytes that can follow the parameters of such a query. */
const LETTERS = new Set(Buffer.from('cnpqt\x07\x1b'))

/**
 * Replaces queries to the terminal by zeros. Returns a copy if there were any. Most escape sequences only set colours, and can be
 * skipped by their letter.
 */
export function blankQuestions(bytes: Buffer): Buffer {
  let blanked = bytes
  for (let at = bytes.indexOf(ESCAPE), next; at >= 0; at = next) {
    next = bytes.indexOf(ESCAPE, at + 1)
    let letter = at + 2
    while (bytes[letter]! >= 0x20 && bytes[letter]! < 0x40) letter++
    if (!LETTERS.has(bytes[letter]!)) continue
    const found = QUESTION.exec(bytes.toString('latin1', at, next < 0 ? bytes.length : next + 2))
    if (!found) continue
    if (blanked === bytes) blanked = Buffer.from(bytes)
    blanked.fill(0, at, at + found[0].length)
  }
  return blanked
}

/** Matches the terminal's answers: about attributes, status, cursor position, modes and colours. */
const ANSWERS =
  /^(?:\x1b\[[?>]?[\d;]*(?:[cRn]|\$y)|\x1b\][\d;]+rgb:[^\x07\x1b]*(?:\x07|\x1b\\)|\x1bP[^\x1b]*\x1b\\)+$/
/** Tells if input is only the terminal's answer to a program's query, so that nobody has typed it. */
export const isTerminalAnswer = (input: string): boolean => ANSWERS.test(input)
