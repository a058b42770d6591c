import { isUtf8 } from 'node:buffer'
import { runGit } from '../run-git.ts'
import { readAttributes } from './attributes.ts'

/** A file of a repository. The repository may name its encoding. */
export interface TextPlace {
  cwd: string
  path: string
}

export interface Encoding {
  name: string
  decode(bytes: Uint8Array): string
  encode(text: string): Uint8Array
}
export const UTF_8: Encoding = {
  name: 'UTF-8',
  decode: bytes => new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes),
  encode: text => Buffer.from(text),
}
/** Stands in a decoded text for bytes that are no letter in its encoding. */
export const LOST_LETTER = '\ufffd'
/** Encoding of texts that are too short to tell one. In Europe, most older files have it. */
const USUAL = 'windows-1252'

/** Encodings to tell apart. Others, such as those of old terminals, are so rare that they would only cause mistakes. */
const KNOWN =
  `Windows-1250 Windows-1251 Windows-1252 Windows-1253 Windows-1254 Windows-1255 Windows-1256 Windows-1257
  Windows-1258 ISO-8859-2 ISO-8859-5 ISO-8859-7 KOI8-R KOI8-U IBM866 TIS-620 CP932 EUC-JP GB18030 Big5 CP949`.split(
    /\s+/,
  )
/** Below this, the detection only guesses. */
const LEAST_CONFIDENCE = 0.012
/** How much surer another encoding has to be than the usual one. One or two accents in an English text fit many. */
const MUCH_SURER = 2.5
/** Number of bytes from which the encoding is detected. More would take long and tell nothing new. */
const SAMPLE = 64 * 1024

/** Returns an encoding by its name. Null if nobody knows it. */
async function getEncoding(name: string): Promise<Encoding | null> {
  // Most repositories never need the tables, which take some time and memory.
  const { default: iconv } = await import('iconv-lite')
  if (!iconv.encodingExists(name)) return null
  return {
    name,
    decode: bytes => iconv.decode(Buffer.from(bytes), name, { stripBOM: false }),
    encode: text => iconv.encode(text, name),
  }
}
async function readNames({ cwd, path }: TextPlace, ...names: string[]): Promise<string[]> {
  const values = (await readAttributes(cwd, names, [path])).get(path)!
  return values.filter(value => !['unspecified', 'set', 'unset'].includes(value))
}
/** Returns the encoding that a file has on disk, while git keeps it in UTF-8. Null if both are the same, as for nearly all files. */
export async function findDiskEncoding(place: TextPlace): Promise<Encoding | null> {
  const [name] = await readNames(place, 'working-tree-encoding')
  return name ? await getEncoding(name) : null
}
/**
 * Returns the encodings that a repository names for a file, the most specific first. `encoding` is the attribute by which git's own
 * windows show files. The settings hold for all files.
 */
async function listNamed(place: TextPlace): Promise<string[]> {
  const settings = ['config', '-z', '--get-regexp', String.raw`^(gui\.encoding|i18n\.commitencoding)$`]
  const [ofFile, ofAll] = await Promise.all([
    readNames(place, 'working-tree-encoding', 'encoding').catch(() => []),
    runGit(place.cwd, settings, { goodCodes: [1] }).catch(() => ''),
  ])
  return [...ofFile, ...ofAll.split('\0').flatMap(entry => entry.split('\n')[1] || [])]
}

/** Returns the lines with letters beyond ASCII, because only these tell anything about the encoding. */
function takeSample(bytes: Uint8Array): Buffer {
  const lines: Uint8Array[] = []
  let size = 0
  for (let start = 0; start < bytes.length && size < SAMPLE;) {
    const end = bytes.indexOf(10, start) + 1 || bytes.length
    const line = bytes.subarray(start, end)
    if (!isUtf8(line)) size += lines.push(line) && line.length
    start = end
  }
  return Buffer.concat(lines)
}
async function listDetected(bytes: Uint8Array): Promise<string[]> {
  const { detectAll } = await import('jschardet')
  const found = detectAll(takeSample(bytes), { detectEncodings: KNOWN, minimumThreshold: 0 })
  const usual = found.find(({ encoding }) => encoding?.toLowerCase() === USUAL)?.confidence ?? 0
  const least = Math.max(LEAST_CONFIDENCE, MUCH_SURER * usual)
  return found.flatMap(({ confidence, encoding }) => (confidence < least ? [] : (encoding ?? [])))
}

/**
 * Tells if a text is in UTF-8 except for a few bytes, such as a name that was pasted in an older encoding. In a text that is wholly in an
 * older one, nearly no letter is right as UTF-8.
 */
function isMostlyUtf8(bytes: Uint8Array): boolean {
  const letters = UTF_8.decode(bytes).match(/[^\0-\x7f]/gu) ?? []
  return letters.filter(letter => letter !== LOST_LETTER).length > letters.length / 2
}

/**
 * Finds the encoding in which the versions of a file are that aren't in UTF-8: what the repository says, or else what their letters
 * tell. All versions together tell more than each of them.
 */
export async function findEncoding(versions: readonly Uint8Array[], place: TextPlace): Promise<Encoding> {
  const bytes = Buffer.concat(versions.filter(version => !isUtf8(version)))
  if (!bytes.length) return UTF_8
  const findFitting = async (names: readonly string[]): Promise<Encoding | null> => {
    for (const name of names) {
      const encoding = await getEncoding(name)
      if (encoding && !encoding.decode(bytes).includes(LOST_LETTER)) return encoding
    }
    return null
  }
  const named = await findFitting(await listNamed(place))
  if (named) return named
  if (isMostlyUtf8(bytes)) return UTF_8
  return (await findFitting(await listDetected(bytes))) ?? (await getEncoding(USUAL))!
}
/** Decodes one of a file's versions. It may be in UTF-8 although others aren't, because somebody has converted the file. */
export const decodeVersion = (encoding: Encoding, bytes: Uint8Array): string =>
  (isUtf8(bytes) ? UTF_8 : encoding).decode(bytes)
