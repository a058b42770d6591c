import { closeSync, constants, fstatSync, openSync, readSync, type Stats } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'

/**
 * Flags for opening a file. Without O_NONBLOCK, opening a named pipe would wait until somebody opens its other end, and block a
 * thread that is needed for files.
 */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/** Returns the file's size, or null if it is too long. No more than this is read, because some files of the system never end. */
function checkSize(path: string, found: Stats, maxBytes: number): number | null {
  if (!found.isFile()) throw new Error(`${path} is no plain file.`)
  return found.size > maxBytes ? null : found.size
}

/** Opens a file of which only parts are to be read. */
export async function openPlainFile(path: string): Promise<{ file: FileHandle; size: number }> {
  const file = await open(path, FLAGS)
  try {
    return { file, size: checkSize(path, await file.stat(), Infinity)! }
  } catch (error) {
    await file.close()
    throw error
  }
}
/**
 * Reads a file that another program may have made. It could also be a pipe, or a link to a device that never ends, and these are
 * refused. Null if it is longer than `maxBytes`.
 */
export async function readPlainFile(path: string, maxBytes: number): Promise<Buffer | null> {
  const file = await open(path, FLAGS)
  try {
    const size = checkSize(path, await file.stat(), maxBytes)
    if (size === null) return null
    const bytes = Buffer.alloc(size)
    let length = 0
    for (let read = -1; read !== 0 && length < size; length += read)
      read = (await file.read(bytes, length, size - length, length)).bytesRead
    return bytes.subarray(0, length)
  } finally {
    await file.close()
  }
}
export function readPlainFileSync(path: string, maxBytes: number): Buffer | null {
  const file = openSync(path, FLAGS)
  try {
    const size = checkSize(path, fstatSync(file), maxBytes)
    if (size === null) return null
    const bytes = Buffer.alloc(size)
    let length = 0
    for (let read = -1; read !== 0 && length < size; length += read)
      read = readSync(file, bytes, length, size - length, length)
    return bytes.subarray(0, length)
  } finally {
    closeSync(file)
  }
}
