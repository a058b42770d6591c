import { type FileHandle, open, rm } from 'node:fs/promises'

async function writeAt(file: FileHandle, bytes: Uint8Array, at: number): Promise<void> {
  for (let done = 0; done < bytes.length;)
    done += (await file.write(bytes, done, bytes.length - done, at + done)).bytesWritten
}

/**
 * Writes a file, or leaves it as it is if the disk has no room. What goes beyond the old content is written first, because only that
 * needs room. If the file were emptied first, another program could take its room, and not even the old content would fit.
 */
export async function writeWholeFile(path: string, content: string | Uint8Array): Promise<void> {
  const bytes = Buffer.from(content)
  let isNew = false
  const file = await open(path, 'r+').catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error
    isNew = true
    return open(path, 'wx')
  })
  try {
    const { size } = await file.stat()
    try {
      await writeAt(file, bytes.subarray(size), size)
    } catch (error) {
      await (isNew ? rm(path, { force: true }) : file.truncate(size))
      throw error
    }
    await writeAt(file, bytes.subarray(0, size), 0)
    await file.truncate(bytes.length)
  } finally {
    await file.close()
  }
}
