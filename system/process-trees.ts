import { type ChildProcess, execFile } from 'node:child_process'
import { listDescendants, listProcesses } from './processes.ts'

/** Options for `spawn` that make it possible to end a program with all processes it started. */
export const ownTree = (): { detached: boolean; windowsHide: true } => ({
  // On Windows `detached` would open a console, and the process tree is known without it.
  detached: process.platform !== 'win32',
  windowsHide: true,
})

/**
 * Resolves with a program's exit code when the program has ended and its output was read. The event "close" alone may come hours
 * later, because a process that the program has left in the background keeps the outputs open.
 */
export const whenRead = (child: ChildProcess): Promise<number | null> =>
  new Promise(resolve => {
    child.once('close', resolve)
    // Node.js reads the program's last output between these two callbacks. With only one of them, that output would be lost.
    child.once('exit', exitCode => setImmediate(() => setImmediate(resolve, exitCode)))
  })

/**
 * Ends a program that was started with `ownTree`, and all of its processes. On Windows they end at once, because there is no
 * signal to ask them.
 */
export function signalTree(child: ChildProcess, signal: 'SIGTERM' | 'SIGKILL'): void {
  const { pid } = child
  if (pid === undefined) return
  if (process.platform === 'win32') {
    // The process id may belong to another program by now.
    if (child.exitCode !== null || child.signalCode !== null) return
    execFile('taskkill', ['/T', '/F', '/PID', String(pid)], { windowsHide: true }, error => {
      if (error) child.kill('SIGKILL')
    })
    return
  }
  try {
    process.kill(-pid, signal)
  } catch {
    // The process has ended already.
  }
}

/** Processes that are still running after this time are killed. Before that a hook may restore changes that it has stashed. */
const TIDY_MS = 20_000
/**
 * Ends the processes that a program has started, but not the program itself. Processes with the program's name count as part of
 * it. Call it repeatedly until the program has ended; `told` remembers when each process was asked to end.
 */
export function signalStarted(child: ChildProcess, program: string, told: Map<number, number>): void {
  let programs
  try {
    programs = listProcesses()
  } catch {
    // The program's processes can't be found, so it is ended with all of them.
    return signalTree(child, 'SIGTERM')
  }
  const startedBy = (pid: number) => programs.filter(({ parent }) => parent === pid)
  const parts = programs.filter(({ pid }) => pid === child.pid)
  // On Windows, each console program has a `conhost` process.
  const isPart = ({ name }: { name: string }) => name === program || name === 'conhost'
  for (const { pid } of parts) parts.push(...startedBy(pid).filter(isPart))
  const now = performance.now()
  for (const { pid } of parts.flatMap(part => startedBy(part.pid)).filter(one => !isPart(one))) {
    const toldAt = told.get(pid)
    if (toldAt !== undefined && now - toldAt < TIDY_MS) continue
    if (toldAt === undefined) told.set(pid, now)
    for (const one of [pid, ...listDescendants(pid, programs).map(below => below.pid)])
      try {
        process.kill(one, toldAt === undefined ? 'SIGTERM' : 'SIGKILL')
      } catch {
        // The process has ended already.
      }
  }
}
