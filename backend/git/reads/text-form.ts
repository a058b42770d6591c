import { isUtf8 } from 'node:buffer'
import { diffTextLines, splitWholeLines } from '@shared/line-diff.ts'
import { type Encoding, LOST_LETTER, UTF_8 } from './encodings.ts'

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

/** Splits a text in an encoding in which a line feed has its usual byte: in all but UTF-16, which counts as binary. */
function splitBytes(bytes: Uint8Array): Uint8Array[] {
  const lines: Uint8Array[] = []
  for (let start = 0; start < bytes.length;) {
    const end = bytes.indexOf(10, start) + 1 || bytes.length
    lines.push(bytes.subarray(start, end))
    start = end
  }
  return lines
}
/**
 * Encodes an edited text in the encoding of its file. Lines that weren't edited keep their bytes, so that nothing is lost if the
 * encoding was taken for another. Throws if the encoding lacks a letter of an edited line, or if such a line has lost letters, because
 * the editor has read the file in a wrong encoding.
 */
export function encodeEdited(file: Uint8Array, encoding: Encoding, text: string): Uint8Array {
  if (encoding === UTF_8 && isUtf8(file)) return encoding.encode(text)
  const before = splitBytes(file).map(bytes => ({ bytes, text: encoding.decode(bytes) }))
  const rows = diffTextLines(before.map(line => line.text).join(''), text)
  const kept = new Map(rows.map(({ newNumber, oldNumber }) => [newNumber, before[(oldNumber ?? 0) - 1]]))
  const encode = (line: string, index: number) => {
    const same = kept.get(index + 1)
    // A last line may differ only in its line feed.
    if (same?.text === line) return same.bytes
    if (line.includes(LOST_LETTER))
      throw new Error(
        `A changed line has “${LOST_LETTER}” where letters were lost in reading. ${
          encoding === UTF_8
            ? 'Write the right letters there, or leave that line as it was.'
            : `The file is in the encoding ${encoding.name}. Read it in that, or convert it to UTF-8 first.`
        }`,
      )
    const missing = [...line].find(letter => encoding.decode(encoding.encode(letter)) !== letter)
    if (!missing) return encoding.encode(line)
    throw new Error(
      `The file is in the encoding ${encoding.name}, which has no “${missing}”. Leave it out, or convert the file to UTF-8 first.`,
    )
  }
  return Buffer.concat(splitWholeLines(text).map(encode))
}
