import { closeSync, constants, fstatSync, openSync, readSync, type Stats } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'

/** A named pipe that is opened in the usual way waits for its other end, and with it everybody who works with files. */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/** As much as there is at this moment: some files of the system go on for ever. */
function checkSize(path: string, found: Stats, maxBytes: number): number | null {
  if (!found.isFile()) throw new Error(`${path} is no plain file.`)
  return found.size > maxBytes ? null : found.size
}

/** Opened for who reads only a part of it. */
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
 * Reads a file that others have made and that is found by its name alone: it may be a pipe, or a link to a device that never ends.
 * Null when it is longer than it may be.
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
