import { constants } from 'node:fs'
import { open } from 'node:fs/promises'

const { O_APPEND, O_CREAT, O_WRONLY } = constants

/** Appends to a file that another program may have replaced by something else. Opening a named pipe could wait for ever. */
export async function appendToPlainFile(path: string, text: string): Promise<void> {
  const noFile = () => new Error(`${path} is no plain file.`)
  const flags = O_WRONLY | O_CREAT | O_APPEND | (constants.O_NONBLOCK ?? 0)
  const file = await open(path, flags).catch((error: NodeJS.ErrnoException) => {
    // This is a named pipe, and nobody reads from it.
    throw error.code === 'ENXIO' ? noFile() : error
  })
  try {
    if (!(await file.stat()).isFile()) throw noFile()
    await file.writeFile(text)
  } finally {
    await file.close()
  }
}
