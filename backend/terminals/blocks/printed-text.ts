// Functions that examine the output between the marks of a shell. All texts have one character for each byte.

/** Matches escape sequences and control characters, which show no text. A sequence may be incomplete at the end of a chunk. */
const CONTROL =
  /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\|\x1b?$)|\x1b\[[\d;:?<=>]*[ -/]*(?:[@-~]|$)|\x1b[()](?:[A-Z0-9]|$)|\x1b[=>78cM]|[\0-\x1f\x7f]/g

/**
 * Matches the beginning of a prompt: Orvo's own mark, the sequence that turns on the mode for pastes, or the sequences that zsh
 * and fish print first.
 */
const PROMPT_BEGINS = /\x1b\]633;A|\x1b\[\?2004h|(?:\r|\x1b\[A)*\x1b\[0m\x1b\[27m\x1b\[24m\x1b\[J/
/**
 * Matches what zsh and fish print before a prompt if the last output had no line break at its end: a sign, then spaces up to the
 * edge, and a return to the left. Also matches the mark by which fish 4 itself ends each output.
 */
const OPEN_LINE =
  /(?:\x1b\[[\d;]*m|\x1b\(B)*[^\x1b\r\n ]{1,3}(?:\x1b\[[\d;]*m|\x1b\(B)* +\r(?:[^\x1b\r\n ]{0,3}) *\r(?:\x1b\[K)?(?:\x1b\[\?2004h)?$|\x1b\]133;D[;\d]*\x07$/
/**
 * Matches the sign for an unfinished line where none is needed: zsh prints one before its first prompt, and overwrites it at
 * once. Hooks may print behind it.
 */
const ERASED_SIGN = /(?<=^|[\r\n\x07])(?:\x1b\[[\d;]*m)*[^\x1b\r\n ](?:\x1b\[[\d;]*m)* +\r \r/g
/** Matches sequences that clear the screen and everything above it. */
const EMPTIED = /\x1b\[3J|\x1bc/

export const visibleText = (text: string): string =>
  text.replace(ERASED_SIGN, '').replace(CONTROL, '').replace(/\s+/g, ' ').trim()
export const hasVisibleText = (text: string): boolean => visibleText(text) !== ''

/** Matches the form in which a terminal shows keys that type no character, such as ^C. */
const SHOWN_KEYS = /(?:\^[@-_](?:\[[\d;]*[A-Z~]|O[A-Z])?)+\s*$/
/** Output of a terminal that erases a shown character: a step back, a blank, and a step back. */
const TAKEN_BACK = '\b \b'
/**
 * Removes typed keys that nobody has read from the end of an output, where the terminal has shown them. A hook may have added an
 * empty line after them.
 */
export function withoutUnreadKeys(text: string, typed: string, hasOtherKeys = false): string {
  const printed = text.trimEnd()
  const shown = typed.trimEnd().replaceAll('\r', '\r\n')
  let at = printed.length
  for (let left = shown.length, taken = 0; at > 0;) {
    if (printed.endsWith(TAKEN_BACK, at)) {
      at -= TAKEN_BACK.length
      taken++
      continue
    }
    if (taken > 0) taken--
    else if (left > 0 && printed[at - 1] === shown[left - 1]) left--
    else break
    at--
  }
  const rest = at < printed.length ? printed.slice(0, at) : text
  return hasOtherKeys ? rest.replace(SHOWN_KEYS, '') : rest
}

/**
 * Returns where the prompt begins in the text, or -1 if there is none. Of a prompt with several lines, bash may have drawn only
 * the last one.
 */
export function findPrompt(text: string): number {
  const begins = text.search(PROMPT_BEGINS)
  const end = text.indexOf('\x1b]633;B')
  if (end < 0 || (begins >= 0 && begins < end)) return begins
  return Math.max(text.lastIndexOf('\n', end), text.lastIndexOf('\r', end)) + 1
}

/** Matches the output of a full-screen program, which disappears when the program ends. */
const FULL_SCREEN = /\x1b\[\?1049h[^]*?(?:\x1b\[\?1049l|$)/g
/** Tells if the text ends in the middle of a line, so that the next text would continue it. */
export const endsInLine = (text: string): boolean => hasVisibleText(text.slice(text.lastIndexOf('\n') + 1))
/** Tells if a whole output ends in the middle of a line. What full-screen programs have drawn is gone, and doesn't count. */
export const hasOpenLine = (output: Buffer): boolean =>
  endsInLine(output.toString('latin1').replace(FULL_SCREEN, ''))

/** Removes what a shell adds to an output: the sign that no line break was at its end, or a mark. */
export function withoutOpenLine(text: string): string {
  const sign = OPEN_LINE.exec(text)
  return sign ? text.slice(0, sign.index) : text
}

/** Returns where the terminal was cleared, with everything above its screen. -1 if it wasn't. */
export const findEmptied = (text: string): number => text.search(EMPTIED)
/** Tells if the terminal was cleared before any text was printed. */
export function beginsEmptied(text: string): boolean {
  const at = findEmptied(text)
  return at >= 0 && !hasVisibleText(text.slice(0, at))
}
