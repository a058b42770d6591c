/** To the end of the line, and everything before it deleted: whatever stood at the shell's own prompt is gone. */
export const EMPTY_LINE = '\x05\x15'
/** A key that only we type: the shell tells the line that stands at its own prompt. */
export const TELL_LINE = '\x1b[635~'
const PASTE_START = '\x1b[200~'
const PASTE_END = '\x1b[201~'
const LINE_BREAK = /\r?\n/
/** A key for the shell, such as a tab, which would complete a word. */
// eslint-disable-next-line no-control-regex
const KEY = /[\0-\x09\x0b-\x1f\x7f]/g
/** Would end a paste, or be taken for a key within it. */
// eslint-disable-next-line no-control-regex
const NOT_PASTED = /[\0-\x08\x0b-\x1f\x7f]/g

/** What to type into a shell that waits at its prompt, so that it runs just this text. Null when there is nothing to run. */
export function encodePromptSubmission(
  text: string,
  { bracketedPaste }: { bracketedPaste: boolean },
): string | null {
  if (!text.trim()) return null
  const lines = text.split(LINE_BREAK)
  const isPlain = lines.length === 1 && text.search(KEY) < 0
  if (isPlain) return `${EMPTY_LINE}${text}\r`
  if (!bracketedPaste) return `${EMPTY_LINE}${lines.map(line => `${line.replace(KEY, '\x16$&')}\r`).join('')}`
  return `${EMPTY_LINE}${PASTE_START}${lines.join('\n').replace(NOT_PASTED, '')}${PASTE_END}\r`
}

/** The text that was encoded for a shell; null for what was typed in another way. */
export function readPromptSubmission(data: string): string | null {
  if (!data.startsWith(EMPTY_LINE) || !data.endsWith('\r')) return null
  const typed = data.slice(EMPTY_LINE.length, -1)
  if (typed.startsWith(PASTE_START) && typed.endsWith(PASTE_END))
    return typed.slice(PASTE_START.length, -PASTE_END.length)
  // eslint-disable-next-line no-control-regex
  return typed.replaceAll('\r', '\n').replace(/\x16([^])/g, '$1')
}

/** A word as a shell takes it, whatever it holds. */
export function quoteShellWord(text: string): string {
  return /^[\w@%+=:,./~-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`
}
