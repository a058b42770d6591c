/** Moves to the end of the line and deletes everything before it, to clear the shell's own prompt. */
export const EMPTY_LINE = '\x05\x15'
/** A key sequence that only Orvo sends. The shell answers with the line at its prompt. */
export const TELL_LINE = '\x1b[635~'
const PASTE_START = '\x1b[200~'
const PASTE_END = '\x1b[201~'
const LINE_BREAK = /\r?\n/
/** Control characters, which a shell would take for keys. A tab, for example, would complete a word. */
const KEY = /[\0-\x09\x0b-\x1f\x7f]/g
/** Characters that could end a paste or act as keys in it. */
const NOT_PASTED = /[\0-\x08\x0b-\x1f\x7f]/g

/** The input that makes a shell at its prompt run exactly this text; null for a blank text. */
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

/** The text of an encoded submission; null for other input. */
export function readPromptSubmission(data: string): string | null {
  if (!data.startsWith(EMPTY_LINE) || !data.endsWith('\r')) return null
  const typed = data.slice(EMPTY_LINE.length, -1)
  if (typed.startsWith(PASTE_START) && typed.endsWith(PASTE_END))
    return typed.slice(PASTE_START.length, -PASTE_END.length)
  return typed.replaceAll('\r', '\n').replace(/\x16([^])/g, '$1')
}

export function quoteShellWord(text: string): string {
  return /^[\w@%+=:,./~-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`
}
