import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  ftruncateSync,
  openSync,
  readSync,
  rmSync,
  writeSync,
} from 'node:fs'
import { toRealPath } from '@system/places.ts'

const { O_CREAT, O_EXCL, O_RDWR } = constants

function writeAt(file: number, bytes: Uint8Array, at: number): void {
  for (let done = 0; done < bytes.length;)
    done += writeSync(file, bytes, done, bytes.length - done, at + done)
}

/**
 * Writes a file, or leaves it as it is if the disk has no room. The file is written in place, so it keeps its links, owner and access
 * rights. What goes beyond the old content is written first, because most disks only need room for that. If the file were emptied
 * first, another program could take its room, and not even the old content would fit.
 *
 * Nothing else runs meanwhile: two agents that write the same file at once would otherwise mix their texts.
 */
export function writeWholeFile(path: string, content: string | Uint8Array): void {
  const bytes = Buffer.from(content)
  // A link may lead to a file that doesn't exist yet.
  const real = toRealPath(path)
  const isNew = !existsSync(real)
  // Opening a named pipe could wait for ever without O_NONBLOCK.
  const file = openSync(real, O_RDWR | (constants.O_NONBLOCK ?? 0) | (isNew ? O_CREAT | O_EXCL : 0))
  try {
    const found = fstatSync(file)
    if (!found.isFile()) throw new Error(`${path} is no plain file.`)
    const before = Buffer.alloc(Math.min(found.size, bytes.length))
    readSync(file, before)
    try {
      writeAt(file, bytes.subarray(before.length), before.length)
      writeAt(file, bytes.subarray(0, before.length), 0)
      ftruncateSync(file, bytes.length)
    } catch (error) {
      ftruncateSync(file, found.size)
      if (isNew) rmSync(real)
      // Disks with btrfs, for example, need room also for what is overwritten.
      else writeAt(file, before, 0)
      throw error
    }
  } finally {
    closeSync(file)
  }
}
