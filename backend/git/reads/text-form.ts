import { isUtf8 } from 'node:buffer'
import { diffTextLines } from '@shared/line-diff.ts'

/** Matches conflict markers and the other branch's lines between them, whose line ends don't count as the file's own. */
const FOREIGN_LINES = /^<{7}[^\n]*\n|^={7}\r?\n(?:[^\n]*\n)*?>{7}[^\n]*(?:\n|$)/gm
const countOf = (text: string, sign: string) => text.split(sign).length - 1

/** Returns an edited text with the line ends of the file it belongs to. In the editor, all texts have plain line feeds. */
export function withLineEnds(text: string, file: string): string {
  const own = file.replace(FOREIGN_LINES, '')
  const known = own.includes('\n') ? own : file
  const returns = countOf(known, '\r\n')
  if (!returns) return text
  if (returns === countOf(known, '\n')) return text.replace(/\r?\n/g, '\r\n')
  // In a file with mixed line ends, every line keeps its own, and a new line takes that of the line above.
  const hasReturn = file.split('\n').map(line => line.endsWith('\r'))
  let last = hasReturn[0]!
  return diffTextLines(file.replaceAll('\r\n', '\n'), text)
    .filter(({ newNumber }) => newNumber !== null)
    .map((line, index, lines) => {
      if (line.oldNumber !== null) last = hasReturn[line.oldNumber - 1]!
      const isCut = index === lines.length - 1 && !text.endsWith('\n')
      return `${line.text}${isCut ? '' : last ? '\r\n' : '\n'}`
    })
    .join('')
}

/** Encoding that is assumed for texts that aren't UTF-8. Nearly all of them use it. */
const OLDER = 'windows-1252'
let olderBytes: Map<string, number> | undefined

export function decodeBytes(bytes: Uint8Array): string {
  const encoding = isUtf8(bytes) ? 'utf-8' : OLDER
  return new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes)
}
/** Encodes a text in the file's encoding, or in UTF-8 when that encoding lacks one of the letters. */
export function encodeLike(file: Uint8Array, text: string): Buffer {
  if (isUtf8(file)) return Buffer.from(text)
  const older = new TextDecoder(OLDER)
  olderBytes ??= new Map(Array.from({ length: 256 }, (_, byte) => [older.decode(Uint8Array.of(byte)), byte]))
  const bytes = Array.from(text, letter => olderBytes!.get(letter))
  return bytes.includes(undefined) ? Buffer.from(text) : Buffer.from(bytes as number[])
}
