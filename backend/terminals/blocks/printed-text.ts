// Functions for the output between a shell's marks. Their texts have one character per byte.

/** Escape sequences and control characters, which show no text. At the end of a chunk, a sequence may be incomplete. */
const CONTROL =
  // eslint-disable-next-line no-control-regex
  /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\|\x1b?$)|\x1b\[[\d;:?<=>]*[ -/]*(?:[@-~]|$)|\x1b[()](?:[A-Z0-9]|$)|\x1b[=>78cM]|[\0-\x1f\x7f]/g
// eslint-disable-next-line no-control-regex
const CUT_SEQUENCE = /\x1b(?:\][^\x07\x1b]*\x1b?|\[[\d;:?<=>]*[ -/]*|[()])?$/

/** Begin of a prompt: our mark, the mode for pastes, or the sequences that zsh and fish print first. */
const PROMPT_BEGINS = /\x1b\]633;A|\x1b\[\?2004h|(?:\r|\x1b\[A)*\x1b\[0m\x1b\[27m\x1b\[24m\x1b\[J/
/** After output without a final line break, zsh and fish print a sign, spaces to the edge, and return to the left. */
const OPEN_LINE =
  /(?:\x1b\[[\d;]*m|\x1b\(B)*[^\x1b\r\n ]{1,3}(?:\x1b\[[\d;]*m|\x1b\(B)* +\r(?:[^\x1b\r\n ]{0,3}) *\r(?:\x1b\[K)?(?:\x1b\[\?2004h)?$/
/** Before its first prompt, zsh prints this sign without need and overwrites it. Hooks may print behind it. */
const ERASED_SIGN = /(?<=^|[\r\n\x07])(?:\x1b\[[\d;]*m)*[^\x1b\r\n ](?:\x1b\[[\d;]*m)* +\r \r/g
/** Sequences that clear the screen and the scrollback. */
const EMPTIED = /\x1b\[3J|\x1bc/

export const visibleText = (text: string): string =>
  text.replace(ERASED_SIGN, '').replace(CONTROL, '').replace(/\s+/g, ' ').trim()
export const hasVisibleText = (text: string): boolean => visibleText(text) !== ''
/** Incomplete escape sequence at the end of the text. */
export const findCutSequence = (text: string): string => CUT_SEQUENCE.exec(text)?.[0] ?? ''

/** Part of a drawn line: a movement within it, the erased rest of the line, another escape sequence, or a character. */
const STROKE = new RegExp(
  String.raw`\r(?:\x1b\[(\d*)C)?|\x1b\[(\d*)([CDJK])|(\x08)|(${CONTROL.source})|[^]`,
  'gu',
)
/** If a line is wider than the terminal, zsh prints a space to reach the next row, and the first character there twice. */
// eslint-disable-next-line no-control-regex
const NEXT_ROW = / \r(?!\x1b\[\d*C)(?:\x1b\[K)?(?:([^])\r(?=\1))?/gu
/** On each row but the first, fish moves the cursor up and down again to the same place. */
// eslint-disable-next-line no-control-regex
const SAME_PLACE = /\x1b\[A\r\r\n(?:\x1b\[\d*C)?/
/** Characters that take two columns. */
const WIDE = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Hangul}\p{Emoji_Presentation}]/u

/** Typed lines are shorter, but any output may follow a prompt. */
const MAX_COLUMNS = 4000

/** Text behind a prompt after all drawing. At each key, a shell moves back and draws words again in other colours. */
function readDrawnLine(shown: string): string {
  const cells: string[] = []
  let at = 0
  /** Known from the first return to the left edge, after which the cursor moves to the end of the prompt. */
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
/** The end of the typed text that the shell shows behind its prompt. A program has read the part before. */
export function findEchoed(typed: string, shown: string): string {
  const rows = shown.split(SAME_PLACE)
  // After a return to the first row, fish only changes the colours of the text.
  const drawn = rows.length > 1 ? rows.join('').split('\x1b[A')[0]! : shown
  // With a line break, the shell shows a line that it runs. The text typed after that line may only begin the same.
  if (drawn.includes('\n') || shown.includes('\x1b[?2004l')) return ''
  const text = readDrawnLine(drawn)
  for (let from = 0; from < typed.length; from++) {
    if (text.startsWith(typed.slice(from))) return typed.slice(from)
  }
  return ''
}

/** How a terminal echoes keys that type no character. */
const SHOWN_KEYS = /(?:\^[@-_](?:\[[\d;]*[A-Z~]|O[A-Z])?)+\s*$/
/** How a terminal erases an echoed character. */
const TAKEN_BACK = '\b \b'
/** Removes the echo of unread keys, which the terminal adds behind the output. A hook may add an empty line after it. */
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

/** Finds the prompt's start in the text; -1 without one. bash may redraw only the last of several lines. */
export function findPrompt(text: string): number {
  const begins = text.search(PROMPT_BEGINS)
  const end = text.indexOf('\x1b]633;B')
  if (end < 0 || (begins >= 0 && begins < end)) return begins
  return Math.max(text.lastIndexOf('\n', end), text.lastIndexOf('\r', end)) + 1
}

/** The text that a shell prints after its prompt: the right prompt, from which the cursor returns to the line, and modes. */
const REST_OF_PROMPT = /^(?:[^\n]*\x1b\[\d*[CD])?(?:\x1b\[K|\x1b\[\?\d+[hl]|\x1b[=>])*/
/**
 * Finds whole lines that another program has printed while a prompt is drawn. If the cursor moves up after them, they come from
 * the shell itself, such as a list below its line.
 */
export function findPrintedLines(text: string): { from: number; to: number } | null {
  const from = REST_OF_PROMPT.exec(text)![0].length
  const to = text.lastIndexOf('\n') + 1
  const lines = text.slice(from, to)
  return hasVisibleText(lines) && !/\x1b\[\d*A/.test(lines) ? { from, to } : null
}

/** Output of a full-screen program, which disappears when the program ends. */
// eslint-disable-next-line no-control-regex
const FULL_SCREEN = /\x1b\[\?1049h[^]*?(?:\x1b\[\?1049l|$)/g
/** Whether the next output would continue a line with text. */
export function hasOpenLine(output: Buffer): boolean {
  const text = output.toString('latin1').replace(FULL_SCREEN, '')
  return hasVisibleText(text.slice(text.lastIndexOf('\n') + 1))
}

/** Removes the sign that a shell prints behind output without a final line break. */
export function withoutOpenLine(text: string): string {
  const sign = OPEN_LINE.exec(text)
  return sign ? text.slice(0, sign.index) : text
}

/** Whether the terminal was cleared before any text was printed. */
export function beginsEmptied(text: string): boolean {
  const at = text.search(EMPTIED)
  return at >= 0 && !hasVisibleText(text.slice(0, at))
}
