import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { LineSplitter } from '@shared/backend-frames.ts'

export interface OwnProcess {
  send: (message: object) => void
  close: () => void
  /** For a process that doesn't respond any more. */
  kill: () => void
}

/**
 * Starts this program again as a helper process for one kind of work. Starting a program blocks the process that does so, longer
 * the more memory it uses. A small helper keeps the backend responsive.
 */
export function startOwnProcess<Reply>(
  argument: string,
  take: (reply: Reply) => void,
  onEnd: () => void,
): OwnProcess {
  const { ORVO_THREADS: threads } = process.env
  // A packaged program has no separate script.
  const script = process.argv[1] === process.execPath ? [] : [process.argv[1]!]
  const child: ChildProcessByStdio<Writable, Readable, null> = spawn(
    process.execPath,
    [...script, argument],
    // Detached from the terminal in which Orvo was started, because nobody would see a question there.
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
