// What lies between a shell's marks, as one letter a byte.

/** Sequences and control characters, which show nothing. */
const CONTROL =
  // eslint-disable-next-line no-control-regex
  /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|\x1b\[[\d;:?<=>]*[ -/]*[@-~]|\x1b[()][A-Z0-9]|\x1b[=>78cM]|[\0-\x1f\x7f]/g

/** Where a shell begins to draw its prompt: by our mark in it, by its switch for pastes, or by the way zsh and fish do it. */
const PROMPT_BEGINS = /\x1b\]633;A|\x1b\[\?2004h|(?:\r|\x1b\[A)*\x1b\[0m\x1b\[27m\x1b\[24m\x1b\[J/
/** zsh and fish mark a line without its end: a sign, blanks to the edge, and back over it. */
const OPEN_LINE =
  /(?:\x1b\[[\d;]*m|\x1b\(B)*[^\x1b\r\n ]{1,3}(?:\x1b\[[\d;]*m|\x1b\(B)* +\r(?:[^\x1b\r\n ]{0,3}) *\r(?:\x1b\[K)?(?:\x1b\[\?2004h)?$/
/** Before its first prompt zsh also writes that sign where no line was open, and overwrites it. Hooks may print behind it. */
const ERASED_SIGN = /(?<=^|[\r\n\x07])(?:\x1b\[[\d;]*m)*[^\x1b\r\n ](?:\x1b\[[\d;]*m)* +\r \r/g
/** The screen and all that has scrolled off it are emptied. */
const EMPTIED = /\x1b\[3J|\x1bc/

export const visibleText = (text: string): string =>
  text.replace(ERASED_SIGN, '').replace(CONTROL, '').replace(/\s+/g, ' ').trim()
export const hasVisibleText = (text: string): boolean => visibleText(text) !== ''

/** The end of what was typed that a shell shows behind its prompt: a program has read the rest. */
export function findEchoed(typed: string, shown: string): string {
  // zsh writes the first letter, goes back and writes them all.
  // eslint-disable-next-line no-control-regex
  const text = shown.replace(/[^\x1b]\x08/g, '').replace(CONTROL, '')
  for (let from = 0; from < typed.length; from++) {
    if (text.startsWith(typed.slice(from))) return typed.slice(from)
  }
  return ''
}

/** Keys that nobody has read yet are shown by the terminal itself, behind what was printed. */
export function withoutUnreadKeys(text: string, typed: string): string {
  let shown = typed.replaceAll('\r', '\r\n')
  while (!text.endsWith(shown)) shown = shown.slice(1)
  return text.slice(0, text.length - shown.length)
}

/** Where the prompt begins in the text; -1 without one. Of several lines bash may draw the last one alone. */
export function findPrompt(text: string): number {
  const begins = text.search(PROMPT_BEGINS)
  const end = text.indexOf('\x1b]633;B')
  if (end < 0 || (begins >= 0 && begins < end)) return begins
  return Math.max(text.lastIndexOf('\n', end), text.lastIndexOf('\r', end)) + 1
}

/** Without the sign of an open line at the end, which is none of the program's. */
export function withoutOpenLine(text: string): string {
  const sign = OPEN_LINE.exec(text)
  return sign ? text.slice(0, sign.index) : text
}

/** Whether the terminal was emptied before anything was printed. */
export function beginsEmptied(text: string): boolean {
  const at = text.search(EMPTIED)
  return at >= 0 && !hasVisibleText(text.slice(0, at))
}
