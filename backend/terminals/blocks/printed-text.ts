// What lies between a shell's marks, as one letter a byte.

/** Sequences, of which the last may go on in the next chunk, and control characters: they show nothing. */
const CONTROL =
  // eslint-disable-next-line no-control-regex
  /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\|\x1b?$)|\x1b\[[\d;:?<=>]*[ -/]*(?:[@-~]|$)|\x1b[()](?:[A-Z0-9]|$)|\x1b[=>78cM]|[\0-\x1f\x7f]/g
// eslint-disable-next-line no-control-regex
const CUT_SEQUENCE = /\x1b(?:\][^\x07\x1b]*\x1b?|\[[\d;:?<=>]*[ -/]*|[()])?$/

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
/** The beginning of a sequence at the end of the text. */
export const findCutSequence = (text: string): string => CUT_SEQUENCE.exec(text)?.[0] ?? ''

/** A move within the line, the rest of the line erased, any other sequence, or a letter. */
const STROKE = new RegExp(
  String.raw`\r(?:\x1b\[(\d*)C)?|\x1b\[(\d*)([CDJK])|(\x08)|(${CONTROL.source})|[^]`,
  'gu',
)
/** Where a line is wider than the terminal, zsh writes a blank to get onto the next row, and the first letter there twice. */
// eslint-disable-next-line no-control-regex
const NEXT_ROW = / \r(?!\x1b\[\d*C)(?:\x1b\[K)?(?:([^])\r(?=\1))?/gu
/** On each row but the first, fish goes up and down again to where it is. */
// eslint-disable-next-line no-control-regex
const SAME_PLACE = /\x1b\[A\r\r\n(?:\x1b\[\d*C)?/
/** Takes two columns. */
const WIDE = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Hangul}\p{Emoji_Presentation}]/u

/** Of keys there are fewer, and anything may be printed there. */
const MAX_COLUMNS = 4000

/** The line that stands behind a prompt once all is drawn: with each key a shell goes back and colours words anew. */
function readDrawnLine(shown: string): string {
  const cells: string[] = []
  let at = 0
  /** The first way back to the edge leads on to the end of the prompt. */
  let promptWidth: number | undefined
  const line = Buffer.from(shown, 'latin1').toString().replace(NEXT_ROW, '')
  for (const [text, column, count, move, back, other] of line.matchAll(STROKE)) {
    if (text.startsWith('\r')) {
      const to = text === '\r' ? 0 : Number(column || 1)
      promptWidth ??= to
      at = to - promptWidth
    } else if (back) at--
    else if (move === 'C') at += Number(count || 1)
    else if (move === 'D') at -= Number(count || 1)
    else if (move) cells.length = Math.min(cells.length, at)
    else if (!other) {
      cells[at++] = text
      if (WIDE.test(text)) cells[at++] = ''
    }
    at = Math.min(Math.max(0, at), MAX_COLUMNS)
  }
  return Buffer.from(Array.from(cells, cell => cell ?? ' ').join('')).toString('latin1')
}
/** The end of what was typed that a shell shows behind its prompt: a program has read the rest. */
export function findEchoed(typed: string, shown: string): string {
  const rows = shown.split(SAME_PLACE)
  // What follows a way back to the first row only colours what stands there.
  const drawn = rows.length > 1 ? rows.join('').split('\x1b[A')[0]! : shown
  // With its end the shell shows a line that it runs, which may begin like the one behind it.
  if (drawn.includes('\n') || shown.includes('\x1b[?2004l')) return ''
  const text = readDrawnLine(drawn)
  for (let from = 0; from < typed.length; from++) {
    if (text.startsWith(typed.slice(from))) return typed.slice(from)
  }
  return ''
}

/** As a terminal shows the keys that have no letter. */
const SHOWN_KEYS = /(?:\^[@-_](?:\[[\d;]*[A-Z~]|O[A-Z])?)+\s*$/
/** How a terminal takes back a letter that it has shown. */
const TAKEN_BACK = '\b \b'
/** Keys that nobody has read yet are shown by the terminal itself, behind what was printed. A hook may add an empty line. */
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

/** Where the prompt begins in the text; -1 without one. Of several lines bash may draw the last one alone. */
export function findPrompt(text: string): number {
  const begins = text.search(PROMPT_BEGINS)
  const end = text.indexOf('\x1b]633;B')
  if (end < 0 || (begins >= 0 && begins < end)) return begins
  return Math.max(text.lastIndexOf('\n', end), text.lastIndexOf('\r', end)) + 1
}

/** What a shell adds to a prompt: its right side, from which the cursor goes back to the line, and its own modes. */
const REST_OF_PROMPT = /^(?:[^\n]*\x1b\[\d*[CD])?(?:\x1b\[K|\x1b\[\?\d+[hl]|\x1b[=>])*/
/**
 * Whole lines around a prompt that is just being drawn: something else has printed them, unless the cursor goes up again from
 * there, as from what a shell shows below its line.
 */
export function findPrintedLines(text: string): { from: number; to: number } | null {
  const from = REST_OF_PROMPT.exec(text)![0].length
  const to = text.lastIndexOf('\n') + 1
  const lines = text.slice(from, to)
  return hasVisibleText(lines) && !/\x1b\[\d*A/.test(lines) ? { from, to } : null
}

/** What a program that fills the screen has drawn. It is gone once that program has ended. */
// eslint-disable-next-line no-control-regex
const FULL_SCREEN = /\x1b\[\?1049h[^]*?(?:\x1b\[\?1049l|$)/g
/** Whether the next output would stand behind text, in the same line. */
export function hasOpenLine(output: Buffer): boolean {
  const text = output.toString('latin1').replace(FULL_SCREEN, '')
  return hasVisibleText(text.slice(text.lastIndexOf('\n') + 1))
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
