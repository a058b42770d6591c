import { createHash } from 'node:crypto'
import { readFileSync, type Stats, statSync } from 'node:fs'

/** Size above which a file's content isn't kept. Changes of such a file can't be undone. */
export const MAX_KEPT = 10 * 1024 * 1024
/** Stands for the digest and the stamp of a file that doesn't exist. */
export const NO_FILE = 'none'
const LARGE = 'large:'

export interface FileState {
  /** Content of the file. Null if it doesn't exist or is too large. */
  bytes: Buffer | null
  isLarge: boolean
  digest: string
  mode?: number
}

export const digestOf = (bytes: Buffer | null): string =>
  bytes === null ? NO_FILE : createHash('sha256').update(bytes).digest('hex')
export const toFileState = (bytes: Buffer | null): FileState => ({
  bytes,
  isLarge: false,
  digest: digestOf(bytes),
})
/** State of a file whose content isn't kept, so that it can't be restored. */
export const NOT_KEPT: FileState = { bytes: null, isLarge: true, digest: LARGE }

/** Reads a file. Returns undefined for folders and everything else that isn't a file. */
export function readFileState(path: string, maxBytes = MAX_KEPT): FileState | undefined {
  try {
    const found = statSync(path)
    if (!found.isFile()) return undefined
    const mode = found.mode & 0o7777
    if (found.size > maxBytes)
      return { mode, bytes: null, isLarge: true, digest: `${LARGE}${found.size}:${found.mtimeMs}` }
    return { mode, ...toFileState(readFileSync(path)) }
  } catch (error) {
    const isGone = ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code!)
    return isGone ? toFileState(null) : undefined
  }
}
/** Tells if a file still has the content of a digest. */
export function isAsBefore(path: string, digest: string): boolean {
  return readFileState(path, digest.startsWith(LARGE) ? -1 : MAX_KEPT)?.digest === digest
}

const stampOf = ({ size, mtimeMs, ino }: Stats): string => `${size}:${mtimeMs}:${ino}`
/** Returns a text that changes whenever the file is written. */
export function readStamp(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false })
  return found ? stampOf(found) : NO_FILE
}
