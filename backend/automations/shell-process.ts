import { existsSync } from 'node:fs'
import { LineSplitter } from '@shared/backend-frames.ts'
import { learnOwnEnvironment } from '../environment.ts'
import { type EnvironmentNews, type OwnProcess, startOwnProcess, takeEnvironment } from '../own-process.ts'
import { ShellServer } from './shell-server.ts'
import { runShell, type ShellCommand, type ShellRequest, type ShellResult } from './shell.ts'

/** Command-line argument that starts Orvo's own program as a process for shell commands. */
export const SHELL_PROCESS = 'shell-process'
/** How long commands may take to end after the backend has ended. */
const LAST_END_MS = 2500

type Command = ShellCommand & Pick<ShellRequest, 'timeoutMs'>
type Request = { id: number } & (Command | { end: 'asked' | 'killed' })
type Reply = { id: number } & ({ result: ShellResult } | { error: string })

export function serveShell(): void {
  const running = new Map<number, { ask: () => void; kill: () => void }>()
  const write = (reply: Reply) => process.stdout.write(`${JSON.stringify(reply)}\n`)
  let isOver = false
  async function run({ id, ...request }: { id: number } & Command) {
    const ending = new AbortController()
    const ask = () => ending.abort()
    const onStart = (kill: () => void) => running.set(id, { ask, kill })
    try {
      write({ id, result: await runShell({ ...request, signal: ending.signal, onStart }) })
    } catch (error) {
      write({ id, error: (error as Error).message })
    }
    running.delete(id)
    if (isOver && !running.size) process.exit(0)
  }
  const lines = new LineSplitter(line => {
    const request = JSON.parse(line) as Request | EnvironmentNews
    if ('environment' in request) takeEnvironment(request.environment)
    else if ('end' in request) running.get(request.id)?.[request.end === 'asked' ? 'ask' : 'kill']()
    else void run(request)
  })
  process.stdin.on('data', chunk => lines.push(chunk))
  // The backend has ended, so its commands are ended as well.
  process.stdin.on('end', () => {
    isOver = true
    if (!running.size) process.exit(0)
    for (const { kill } of running.values()) kill()
    setTimeout(() => process.exit(0), LAST_END_MS)
  })
  process.stdout.on('error', () => {})
}

/** The process that runs shell commands, with the calls that wait for it. */
class ShellProcess {
  readonly waiting = new Map<number, (reply: Omit<Reply, 'id'>) => void>()
  private readonly process: OwnProcess

  constructor(onEnd: () => void) {
    this.process = startOwnProcess<Reply>(
      SHELL_PROCESS,
      reply => this.waiting.get(reply.id)?.(reply),
      () => {
        onEnd()
        for (const settle of this.waiting.values()) settle({ error: 'The command was interrupted.' })
      },
    )
  }
  run(id: number, { onStart, signal, ...command }: ShellRequest): Promise<ShellResult> {
    return new Promise((resolve, reject) => {
      const end = (how: 'asked' | 'killed') => {
        if (this.waiting.has(id)) this.process.send({ id, end: how })
      }
      const ask = () => end('asked')
      this.waiting.set(id, reply => {
        this.waiting.delete(id)
        signal.removeEventListener('abort', ask)
        if ('result' in reply) resolve((reply as { result: ShellResult }).result)
        else reject(new Error((reply as { error: string }).error))
      })
      this.process.send({ id, ...command })
      signal.addEventListener('abort', ask, { once: true })
      onStart?.(() => end('killed'))
    })
  }
  close(): void {
    this.process.close()
  }
}

/**
 * Whether the Python program in `shell-server.ts` is used. On other systems, `python3` may only be a placeholder that offers to
 * install it.
 */
const SERVER_RUNS = process.platform === 'linux'

/** Runs shell commands in another process, because starting them here would block the backend. */
export class ShellClient {
  private server: ShellServer | undefined
  /** Process that is used where the Python program can't run. */
  private process: ShellProcess | undefined
  private lastId = 0

  readonly run = async (request: ShellRequest): Promise<ShellResult> => {
    const { command, cwd } = request
    if (command.includes('\0')) throw new Error('The command holds a character that no command can hold.')
    try {
      return await this.start(request)
    } catch (error) {
      throw existsSync(cwd) ? error : new Error(`The folder ${cwd} no longer exists.`, { cause: error })
    }
  }
  private async start(request: ShellRequest): Promise<ShellResult> {
    await learnOwnEnvironment()
    request.signal.throwIfAborted()
    if (SERVER_RUNS && !this.process) {
      const server = (this.server ??= new ShellServer(() => (this.server = undefined)))
      if (await server.isThere) return runShell(request, server.start)
    }
    this.process ??= new ShellProcess(() => (this.process = undefined))
    return this.process.run(++this.lastId, request)
  }
  async close(): Promise<void> {
    this.process?.close()
    await this.server?.close()
  }
}
