import { createHash } from 'node:crypto'
import { mkdirSync, rmSync, statSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { homedir } from 'node:os'
import { setTimeout as delay } from 'node:timers/promises'
import { meetingPlaces } from '@system/sockets.ts'

const TAKEN = 'taken'
const ENDING = 'ending'
const ANSWER_MS = 5000
const PAUSE_MS = 20

export class InstanceSilentError extends Error {
  override readonly name = 'InstanceSilentError'
}

/**
 * Possible paths of the lock's socket. The profile folder comes first, as the runtime folder may belong to an earlier login or
 * another user.
 */
function lockPlaces(folder: string): string[] {
  const name = `orvo-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`
  const places = meetingPlaces(name, [folder, homedir(), process.env.XDG_RUNTIME_DIR])
  if (places.length) return places
  throw new Error(`The path ${folder} is too long for Orvo to see whether it already runs there.`)
}

function listen(server: Server, address: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const done = () => {
      server.off('error', failed)
      resolve(true)
    }
    const failed = (error: NodeJS.ErrnoException) => {
      server.off('listening', done)
      if (error.code === 'EADDRINUSE') resolve(false)
      else reject(error)
    }
    server.once('error', failed).once('listening', done).listen(address)
  })
}
/** Listens at the first path that supports sockets, or returns the path at which another instance listens. */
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

/** Sends our arguments to the running instance. It doesn't take them while it is ending. */
function tellFirst(
  address: string,
  argv: string[],
): Promise<typeof TAKEN | typeof ENDING | 'refused' | 'unanswered'> {
  return new Promise((resolve, reject) => {
    let answer = ''
    let isRefused = false
    const socket = connect(address)
    // The other instance may hang, although the system still accepts connections for it. So the wait for its answer is limited.
    const timer = setTimeout(() => {
      reject(
        new InstanceSilentError(
          "Orvo is already running but doesn't answer. End it in your system's list of processes, then start it again.",
        ),
      )
      socket.destroy()
    }, ANSWER_MS)
    // Windows pipes can't be closed in one direction, so the message ends with a newline.
    socket.on('connect', () => socket.write(`${JSON.stringify(argv)}\n`))
    socket.on('data', chunk => (answer += chunk))
    socket.on('error', ({ code }: NodeJS.ErrnoException) => (isRefused = code === 'ECONNREFUSED'))
    socket.on('close', () => {
      clearTimeout(timer)
      if (answer === TAKEN || answer === ENDING) resolve(answer)
      else resolve(isRefused ? 'refused' : 'unanswered')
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
 * Removes the socket of a killed instance. Only one start at a time may do so, or it could remove the new socket of another
 * start, and two instances would run.
 */
async function removeLeftOver(address: string): Promise<void> {
  const guard = `${address}.clearing`
  try {
    mkdirSync(guard)
  } catch {
    const since = statSync(guard, { throwIfNoEntry: false })?.mtimeMs ?? Infinity
    // The process that was removing the socket has been killed, too.
    if (Date.now() - since > ANSWER_MS) rmSync(guard, { recursive: true, force: true })
    return
  }
  try {
    if (!(await refusesConnections(address))) return
    // An instance that is just opening its socket refuses connections for a moment.
    await delay(PAUSE_MS)
    if (await refusesConnections(address)) rmSync(address, { force: true })
  } finally {
    rmSync(guard, { recursive: true, force: true })
  }
}

/** Reads the arguments that another start of Orvo has sent; null if the message is from something else. */
function readArguments(text: string): string[] | null {
  try {
    const given: unknown = JSON.parse(text)
    return Array.isArray(given) ? given.map(String) : null
  } catch {
    return null
  }
}

/**
 * Returns the address of the first instance for a profile. Later ones send their arguments to it and get null. If `onSecond` returns
 * false, because this instance is ending, the later one waits for its end and becomes the first.
 */
export async function lockInstance(
  folder: string,
  argv: string[],
  onSecond: (argv: string[]) => boolean,
): Promise<string | null> {
  const places = lockPlaces(folder)
  const server = createServer(socket => {
    let text = ''
    socket.on('error', () => {})
    socket.on('data', chunk => {
      text += chunk
      if (!text.endsWith('\n')) return
      const given = readArguments(text)
      if (given) socket.end(onSecond(given) ? TAKEN : ENDING)
      else socket.end()
    })
  })
  for (let triesUntil = Date.now() + 2 * ANSWER_MS; Date.now() < triesUntil; await delay(PAUSE_MS)) {
    const { takenAt } = await settle(server, places)
    if (takenAt === null) {
      server.unref()
      // A remaining socket would delay the next start.
      process.once('exit', () => server.close())
      return server.address() as string
    }
    const answer = await tellFirst(takenAt, argv)
    if (answer === TAKEN) return null
    // Programs of the person may still save there.
    if (answer === ENDING) triesUntil = Date.now() + 2 * ANSWER_MS
    if (answer === 'refused') await removeLeftOver(takenAt)
  }
  throw new Error('Another start of Orvo is under way.')
}
