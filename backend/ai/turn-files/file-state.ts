import { createHash } from 'node:crypto'
import { readFileSync, type Stats, statSync } from 'node:fs'

/** Size above which a file's content isn't kept, but only its digest. Changes of such a file can't be undone. */
export const MAX_KEPT = 10 * 1024 * 1024
/** Stands for the digest and the stamp of a file that doesn't exist. */
export const NO_FILE = 'none'

export interface FileState {
  /** Content of the file. Null if it doesn't exist or is too large. */
  bytes: Buffer | null
  isLarge: boolean
  digest: string
  mode?: number
  changedMs?: number
  /** Changes whenever the file is written. Can be read without reading the content. */
  stamp: string
}

const stampOf = ({ size, mtimeMs, ino }: Stats): string => `${size}:${mtimeMs}:${ino}`

/** Reads a file. Returns undefined for folders and everything else that isn't a file. */
export function readFileState(path: string): FileState | undefined {
  try {
    const found = statSync(path)
    if (!found.isFile()) return undefined
    const { size, mtimeMs, mode } = found
    const common = { mode: mode & 0o7777, changedMs: mtimeMs, stamp: stampOf(found) }
    if (size > MAX_KEPT) return { ...common, bytes: null, isLarge: true, digest: `large:${size}:${mtimeMs}` }
    const bytes = readFileSync(path)
    const digest = createHash('sha256').update(bytes).digest('hex')
    return { ...common, bytes, isLarge: false, digest }
  } catch (error) {
    const isGone = ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code!)
    return isGone ? { bytes: null, isLarge: false, digest: NO_FILE, stamp: NO_FILE } : undefined
  }
}
export function readStamp(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false })
  return found ? stampOf(found) : NO_FILE
}

/** Number of bytes above which a text isn't compared by its words, because that would take too long. */
const MAX_WORDS = 500_000
/** Returns a hash of the words in a file. It stays the same when a formatter changes only spaces, punctuation or order. */
export function wordsOf({ bytes, digest }: FileState): string {
  if (!bytes || bytes.length > MAX_WORDS) return digest
  const words = bytes.toString().match(/[\p{L}\p{N}]+/gu) ?? []
  return createHash('sha256').update(words.toSorted().join(' ')).digest('hex')
}
