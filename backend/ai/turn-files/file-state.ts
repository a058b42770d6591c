import { createHash } from 'node:crypto'
import { lstatSync, readFileSync, readlinkSync, type Stats } from 'node:fs'

/** Size above which a file's content isn't kept. Changes of such a file can't be undone. */
export const MAX_KEPT = 10 * 1024 * 1024
/** Stands for the digest and the stamp of a file that doesn't exist. */
export const NO_FILE = 'none'
const LARGE = 'large:'

export interface FileState {
  /** Content of the file, or the path to which a link leads. Null if the file doesn't exist or is too large. */
  bytes: Buffer | null
  isLarge: boolean
  digest: string
  mode?: number
}

/** Endings of a digest that tell a file's mode: a program or a link. A change of the mode alone is a change, too. */
const [RUNS, LINK] = [':runs', ':link']
export const canRun = (mode = 0): boolean => (mode & 0o100) !== 0
const isSha = (digest: string) => /^[0-9a-f]{64}$/.test(digest)
/** Adds the right to run to a digest that an earlier version has stored without it. */
export const withRight = (digest: string, mode?: number): string =>
  isSha(digest) && canRun(mode) ? digest + RUNS : digest
export const isLinkDigest = (digest: string): boolean => digest.endsWith(LINK)

export const digestOf = (bytes: Buffer | null, mode?: number): string =>
  bytes === null ? NO_FILE : withRight(createHash('sha256').update(bytes).digest('hex'), mode)
export const toFileState = (bytes: Buffer | null, mode?: number): FileState => ({
  ...(mode !== undefined && { mode }),
  bytes,
  isLarge: false,
  digest: digestOf(bytes, mode),
})
export const toLinkState = (bytes: Buffer): FileState => ({
  bytes,
  isLarge: false,
  digest: digestOf(bytes) + LINK,
})
/** Describes what has changed of a file whose content is the same. */
export const describeKind = (digest: string): string =>
  isLinkDigest(digest) ? '(link)' : digest.endsWith(RUNS) ? '(executable)' : '(not executable)'
/** State of a file whose content isn't kept, so that it can't be restored. */
export const NOT_KEPT: FileState = { bytes: null, isLarge: true, digest: LARGE }

/** Reads a file, or where a link leads. Returns undefined for folders and everything else. */
export function readFileState(path: string, maxBytes = MAX_KEPT): FileState | undefined {
  try {
    const found = lstatSync(path)
    if (found.isSymbolicLink()) return toLinkState(readlinkSync(path, 'buffer'))
    if (!found.isFile()) return undefined
    const mode = found.mode & 0o7777
    if (found.size > maxBytes)
      return { mode, bytes: null, isLarge: true, digest: `${LARGE}${found.size}:${found.mtimeMs}` }
    return toFileState(readFileSync(path), mode)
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
  const found = lstatSync(path, { throwIfNoEntry: false })
  return found ? stampOf(found) : NO_FILE
}
