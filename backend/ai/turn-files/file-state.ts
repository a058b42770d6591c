import { createHash } from 'node:crypto'
import { readFileSync, type Stats, statSync } from 'node:fs'

/** Content of larger files isn't kept, only their digest. */
export const MAX_KEPT = 10 * 1024 * 1024
/** Digest and stamp of a missing file. */
export const NO_FILE = 'none'

export interface FileState {
  /** Null when the file is missing or too large. */
  bytes: Buffer | null
  isLarge: boolean
  digest: string
  mode?: number
  changedMs?: number
  /** Changes with every write, and is read without the content. */
  stamp: string
}

const stampOf = ({ size, mtimeMs, ino }: Stats): string => `${size}:${mtimeMs}:${ino}`

/** Undefined for folders and other things that aren't files. */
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

/** Longer texts take too long to compare. */
const MAX_WORDS = 500_000
/** A hash of the file's words. It ignores order, punctuation and spaces, which a formatter changes. */
export function wordsOf({ bytes, digest }: FileState): string {
  if (!bytes || bytes.length > MAX_WORDS) return digest
  const words = bytes.toString().match(/[\p{L}\p{N}]+/gu) ?? []
  return createHash('sha256').update(words.toSorted().join(' ')).digest('hex')
}
