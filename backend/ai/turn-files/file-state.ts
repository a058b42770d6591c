import { createHash } from 'node:crypto'
import { readFileSync, type Stats, statSync } from 'node:fs'

/** Larger files are only watched: keeping their content would cost more than it is worth. */
export const MAX_KEPT = 10 * 1024 * 1024
/** The digest and the stamp of what isn't there. */
export const NO_FILE = 'none'

/** A file as it stands. */
export interface FileState {
  /** Null when there is no file, or one that is too large to be kept. */
  bytes: Buffer | null
  isLarge: boolean
  /** Names what the file holds. */
  digest: string
  /** Its access rights. */
  mode?: number
  changedMs?: number
  /** Changes with every write, without a look at the content. */
  stamp: string
}

const stampOf = ({ size, mtimeMs, ino }: Stats): string => `${size}:${mtimeMs}:${ino}`

/** Nothing for what is no file, such as a folder. */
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

/** Longer texts would take too long to look through. */
const MAX_WORDS = 500_000
/** Names the words of a file, whatever their order, the signs and the space between them: a formatter keeps them. */
export function wordsOf({ bytes, digest }: FileState): string {
  if (!bytes || bytes.length > MAX_WORDS) return digest
  const words = bytes.toString().match(/[\p{L}\p{N}]+/gu) ?? []
  return createHash('sha256').update(words.toSorted().join(' ')).digest('hex')
}
