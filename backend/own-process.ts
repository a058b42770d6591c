import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { LineSplitter } from '@shared/backend-frames.ts'
import { OWN_NODE } from '@system/own-start.ts'

export interface OwnProcess {
  send: (message: object) => void
  close: () => void
  /** Ends a process that no longer responds. */
  kill: () => void
}

const running = new Set<OwnProcess>()
interface EnvironmentChange {
  /** Variables with their new values. Null removes one. */
  variables: Record<string, string | null>
  /** Rights that new files don't get. */
  umask: number
}
/** A message that every helper process understands. */
export interface EnvironmentNews {
  environment: EnvironmentChange
}
/** Changes the environment of this process, and of the programs that it starts from now on. */
export function takeEnvironment({ umask, variables }: EnvironmentChange): void {
  for (const [name, value] of Object.entries(variables))
    if (value === null) delete process.env[name]
    else process.env[name] = value
  process.umask(umask)
}
/** Changes the environment of this process and of all its helpers. */
export function shareEnvironment(environment: EnvironmentChange): void {
  takeEnvironment(environment)
  const news: EnvironmentNews = { environment }
  for (const helper of running) helper.send(news)
}

/**
 * Starts this program again as a helper process for one kind of work. Starting any program blocks the process that does it, and
 * longer the more memory that process uses. A small helper does it in place of the backend, which can respond meanwhile.
 */
export function startOwnProcess<Reply>(
  argument: string,
  take: (reply: Reply) => void,
  onEnd: () => void,
): OwnProcess {
  const { ORVO_THREADS: threads } = process.env
  // If Orvo is a single program file, it has no script that could be named.
  const script = process.argv[1] === process.execPath ? [] : [process.argv[1]!]
  const child: ChildProcessByStdio<Writable, Readable, null> = spawn(
    OWN_NODE,
    [...script, argument],
    // The process gets no access to the terminal in which Orvo was started. It could ask something there, and nobody would see
    // that.
    {
      stdio: ['pipe', 'pipe', 'inherit'],
      detached: process.platform !== 'win32',
      env: { ...process.env, ...(threads && { UV_THREADPOOL_SIZE: threads }) },
    },
  )
  const lines = new LineSplitter(line => take(JSON.parse(line) as Reply))
  child.stdout.on('data', chunk => lines.push(chunk))
  child.stdin.on('error', () => {})
  let isOver = false
  const end = () => {
    running.delete(helper)
    if (!isOver) onEnd()
    isOver = true
  }
  child.once('error', end)
  child.once('close', end)
  const helper: OwnProcess = {
    send: message => void child.stdin.write(`${JSON.stringify(message)}\n`),
    close() {
      running.delete(helper)
      child.stdin.end()
    },
    kill: () => void child.kill('SIGKILL'),
  }
  running.add(helper)
  return helper
}
