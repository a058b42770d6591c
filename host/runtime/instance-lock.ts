import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

function lockAddress(folder: string): string {
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 24)
  // A socket's path may hold about 100 characters, a profile's may be longer.
  return process.platform === 'win32'
    ? `\\\\.\\pipe\\orvo-${name}`
    : join(process.env.XDG_RUNTIME_DIR || tmpdir(), `orvo-${process.getuid?.() ?? 0}-${name}`)
}

function listen(server: Server, address: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const failed = (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(false) : reject(error)
    server.once('error', failed)
    server.listen(address, () => {
      server.off('error', failed)
      resolve(true)
    })
  })
}

/** Hands our arguments to the instance that already runs with this folder; false when there is none. */
function tellFirst(address: string, argv: string[]): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address)
    socket.on('connect', () => socket.end(JSON.stringify(argv)))
    socket.on('close', failed => resolve(!failed))
    socket.on('error', () => {})
  })
}

/** True for the first instance of a profile folder; a later one hands over its arguments and gets false. */
export async function lockInstance(
  folder: string,
  argv: string[],
  onSecond: (argv: string[]) => void,
): Promise<boolean> {
  const address = lockAddress(folder)
  const server = createServer({ allowHalfOpen: true }, socket => {
    let text = ''
    socket.on('data', chunk => (text += chunk))
    socket.on('error', () => {})
    socket.on('end', () => {
      socket.end()
      try {
        const given: unknown = JSON.parse(text)
        if (Array.isArray(given)) onSecond(given.map(String))
      } catch {
        // Whoever that was, it wasn't an instance of ours.
      }
    })
  })
  for (let attempt = 0; attempt < 3; attempt++) {
    if (await listen(server, address)) {
      server.unref()
      return true
    }
    if (await tellFirst(address, argv)) return false
    // Left over from an instance that was killed.
    if (process.platform !== 'win32') rmSync(address, { force: true })
  }
  throw new Error('Another start of Orvo is under way.')
}
