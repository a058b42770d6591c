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
  /** When the file was created. Some file systems don't know that. */
  bornMs?: number
}

export const digestOf = (bytes: Buffer | null): string =>
  bytes === null ? NO_FILE : createHash('sha256').update(bytes).digest('hex')

/** Reads a file. Returns undefined for folders and everything else that isn't a file. */
export function readFileState(path: string): FileState | undefined {
  try {
    const found = statSync(path)
    if (!found.isFile()) return undefined
    const { birthtimeMs: bornMs, mode, mtimeMs: changedMs, size } = found
    const common = { mode: mode & 0o7777, changedMs, bornMs }
    if (size > MAX_KEPT)
      return { ...common, bytes: null, isLarge: true, digest: `large:${size}:${changedMs}` }
    const bytes = readFileSync(path)
    return { ...common, bytes, isLarge: false, digest: digestOf(bytes) }
  } catch (error) {
    const isGone = ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code!)
    return isGone ? { bytes: null, isLarge: false, digest: NO_FILE } : undefined
  }
}

const stampOf = ({ size, mtimeMs, ino }: Stats): string => `${size}:${mtimeMs}:${ino}`
/** Returns a text that changes whenever the file is written. */
export function readStamp(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false })
  return found ? stampOf(found) : NO_FILE
}
