import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const TAKEN = 'taken'
const ANSWER_MS = 5000

export class InstanceSilentError extends Error {
  override readonly name = 'InstanceSilentError'
}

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

/** Hands our arguments to the instance that already runs with this folder; false when none has taken them. */
function tellFirst(address: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve, reject) => {
    let answer = ''
    const socket = connect(address)
    // The system accepts the connection even for a process that hangs.
    const timer = setTimeout(() => {
      reject(
        new InstanceSilentError(
          "Orvo is already running but doesn't answer. End it in your system's list of processes, then start it again.",
        ),
      )
      socket.destroy()
    }, ANSWER_MS)
    socket.on('connect', () => socket.end(JSON.stringify(argv)))
    socket.on('data', chunk => (answer += chunk))
    socket.on('error', ({ code }: NodeJS.ErrnoException) => {
      // Left over from an instance that was killed.
      if (code === 'ECONNREFUSED' && process.platform !== 'win32') rmSync(address, { force: true })
    })
    socket.on('close', () => {
      clearTimeout(timer)
      resolve(answer === TAKEN)
    })
  })
}

/** Null from whoever isn't an instance of ours. */
function readArguments(text: string): string[] | null {
  try {
    const given: unknown = JSON.parse(text)
    return Array.isArray(given) ? given.map(String) : null
  } catch {
    return null
  }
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
      const given = readArguments(text)
      if (given) onSecond(given)
      socket.end(given ? TAKEN : '')
    })
  })
  for (let attempt = 0; attempt < 3; attempt++) {
    if (await listen(server, address)) {
      server.unref()
      return true
    }
    if (await tellFirst(address, argv)) return false
  }
  throw new Error('Another start of Orvo is under way.')
}
