import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { LineSplitter } from '@shared/backend-frames.ts'

export interface OwnProcess {
  /** One JSON object a line. */
  send: (message: object) => void
  close: () => void
  /** For one that doesn't listen any more. */
  kill: () => void
}

/**
 * Starts our own program again for one kind of work. Starting programs stops the one that starts them, the longer the more
 * memory that holds, and the backend must answer meanwhile: a small process does it in its place.
 */
export function startOwnProcess<Reply>(
  argument: string,
  take: (reply: Reply) => void,
  onEnd: () => void,
): OwnProcess {
  const { ORVO_THREADS: threads } = process.env
  // A packaged program is its own script.
  const script = process.argv[1] === process.execPath ? [] : [process.argv[1]!]
  const child: ChildProcessByStdio<Writable, Readable, null> = spawn(
    process.execPath,
    [...script, argument],
    // What it starts must not ask in the terminal from which the application was started: nobody would see it.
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
    if (!isOver) onEnd()
    isOver = true
  }
  child.once('error', end)
  child.once('close', end)
  return {
    send: message => void child.stdin.write(`${JSON.stringify(message)}\n`),
    close: () => void child.stdin.end(),
    kill: () => void child.kill('SIGKILL'),
  }
}
