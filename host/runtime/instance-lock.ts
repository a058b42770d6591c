import { createHash } from 'node:crypto'
import { mkdirSync, rmSync, statSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { homedir } from 'node:os'
import { setTimeout as delay } from 'node:timers/promises'
import { meetingPlaces } from '@system/sockets.ts'

const TAKEN = 'taken'
const ANSWER_MS = 5000
const PAUSE_MS = 20

export class InstanceSilentError extends Error {
  override readonly name = 'InstanceSilentError'
}

/** The folder itself comes first: the folder for sockets may be that of an earlier login, which is gone or another's. */
function lockPlaces(folder: string): string[] {
  const name = `orvo-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`
  const places = meetingPlaces(name, [folder, homedir(), process.env.XDG_RUNTIME_DIR])
  if (places.length) return places
  throw new Error(`The path ${folder} is too long for Orvo to see whether it already runs there.`)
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
/** Listens at the first place that takes sockets, which not every file system does; or says where another does. */
async function settle(server: Server, places: readonly string[]): Promise<{ takenAt: string | null }> {
  let failure: unknown
  for (const address of places)
    try {
      return { takenAt: (await listen(server, address)) ? null : address }
    } catch (error) {
      failure = error
    }
  throw failure
}

/** Hands our arguments to the instance that already runs with this folder, and says whether it has taken them. */
function tellFirst(address: string, argv: string[]): Promise<'taken' | 'refused' | 'unanswered'> {
  return new Promise((resolve, reject) => {
    let answer = ''
    let isRefused = false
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
    // A pipe of Windows has but one end for both: who closes their side hears no answer.
    socket.on('connect', () => socket.write(`${JSON.stringify(argv)}\n`))
    socket.on('data', chunk => (answer += chunk))
    socket.on('error', ({ code }: NodeJS.ErrnoException) => (isRefused = code === 'ECONNREFUSED'))
    socket.on('close', () => {
      clearTimeout(timer)
      resolve(answer === TAKEN ? 'taken' : isRefused ? 'refused' : 'unanswered')
    })
  })
}

function refusesConnections(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address)
    socket.on('connect', () => socket.destroy())
    socket.on('error', ({ code }: NodeJS.ErrnoException) => resolve(code === 'ECONNREFUSED'))
    socket.on('close', () => resolve(false))
  })
}

/**
 * Removes the socket of an instance that was killed. One start at a time may do that: another would remove the socket
 * that the first has opened in its place, and then both would run.
 */
async function removeLeftOver(address: string): Promise<void> {
  const guard = `${address}.clearing`
  try {
    mkdirSync(guard)
  } catch {
    const since = statSync(guard, { throwIfNoEntry: false })?.mtimeMs ?? Infinity
    // Whoever was clearing has been killed too.
    if (Date.now() - since > ANSWER_MS) rmSync(guard, { recursive: true, force: true })
    return
  }
  try {
    if (!(await refusesConnections(address))) return
    // An instance that is just opening its socket refuses for a moment.
    await delay(PAUSE_MS)
    if (await refusesConnections(address)) rmSync(address, { force: true })
  } finally {
    rmSync(guard, { recursive: true, force: true })
  }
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

/** Gives the first instance of a profile folder its address. A later one hands over its arguments and gets null. */
export async function lockInstance(
  folder: string,
  argv: string[],
  onSecond: (argv: string[]) => void,
): Promise<string | null> {
  const places = lockPlaces(folder)
  const server = createServer(socket => {
    let text = ''
    socket.on('error', () => {})
    socket.on('data', chunk => {
      text += chunk
      if (!text.endsWith('\n')) return
      const given = readArguments(text)
      if (given) onSecond(given)
      socket.end(given ? TAKEN : '')
    })
  })
  for (const end = Date.now() + 2 * ANSWER_MS; Date.now() < end; await delay(PAUSE_MS)) {
    const { takenAt } = await settle(server, places)
    if (takenAt === null) {
      server.unref()
      // A socket that is left behind holds up the next start.
      process.once('exit', () => server.close())
      return server.address() as string
    }
    const answer = await tellFirst(takenAt, argv)
    if (answer === 'taken') return null
    if (answer === 'refused') await removeLeftOver(takenAt)
  }
  throw new Error('Another start of Orvo is under way.')
}
