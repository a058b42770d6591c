import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { basename, dirname, join } from 'node:path'

export interface Process {
  pid: number
  /** Name of its program. Linux cuts it after 15 letters. */
  name: string
  parent: number
  /** Id of its process group. A shell puts each command into a group of its own. Windows has no groups, sessions and foreground. */
  group: number
  /** Id of its session, which is that of the process that began it. All programs in a terminal are in one session. */
  session: number
  /** Id of the process group in the foreground of its terminal. Not above 0 without a terminal. */
  front: number
  /** Start of the process, in clock ticks since the computer was started. Always 0 on macOS and Windows. */
  startTicks: number
}

function readOnLinux(pid: number): Process | null {
  try {
    const text = readFileSync(`/proc/${pid}/stat`, 'latin1')
    // The name stands in brackets, and may contain anything, also blanks and brackets. So the rest is read from the last one on.
    const end = text.lastIndexOf(')')
    const [state, ...numbers] = text.slice(end + 2).split(' ', 20)
    // A zombie has ended, but its parent hasn't read its exit code yet.
    if (state === 'Z' || state === 'X') return null
    const [parent, group, session, , front] = numbers.map(Number) as [number, number, number, number, number]
    const name = text.slice(text.indexOf('(') + 1, end)
    return { pid, name, parent, group, session, front, startTicks: Number(numbers[18]) }
  } catch {
    return null
  }
}
function askPs(which: readonly string[]): Process[] {
  const columns = 'stat=,pid=,ppid=,pgid=,tpgid=,comm='
  return execFileSync('ps', [...which, '-o', columns], { encoding: 'utf8' })
    .split('\n')
    .flatMap(line => {
      const [, state, ids, path] = /^\s*(\S+)((?:\s+-?\d+){4})\s+(.+)$/.exec(line) ?? []
      if (!state || state.startsWith('Z')) return []
      const [pid, parent, group, front] = ids!.trim().split(/\s+/).map(Number) as [
        number,
        number,
        number,
        number,
      ]
      // macOS doesn't tell the session. Programs in the same terminal name the same group in its foreground.
      const session = front > 0 ? front : group
      return { pid, name: path!.split('/').at(-1)!, parent, group, session, front, startTicks: 0 }
    })
}
/** Windows has no program that lists processes with their parents quickly: PowerShell needs a second. This one needs 20 ms. */
function askWindows(): Process[] {
  const folder = dirname(createRequire(import.meta.url).resolve('ps-list'))
  const program = join(folder, 'vendor', `fastlist-0.3.0-${process.arch === 'x64' ? 'x64' : 'x86'}.exe`)
  return execFileSync(program, { encoding: 'utf8', windowsHide: true })
    .split(/\r?\n/)
    .filter(Boolean)
    .map(line => {
      const [pid, parent, name] = line.split('\t') as [string, string, string]
      const none = { group: 0, session: 0, front: 0, startTicks: 0 }
      return { ...none, pid: Number(pid), parent: Number(parent), name: name.replace(/\.exe$/i, '') }
    })
}
let listed: Process[] | undefined
/** Other systems than Linux start a program for each list, so all who ask in the same turn of the event loop share one. */
function listOnce(): Process[] {
  if (!listed) {
    listed = process.platform === 'win32' ? askWindows() : askPs(['-A'])
    setImmediate(() => (listed = undefined))
  }
  return listed
}

/** Reads a process. Null if it has ended. */
export function readProcess(pid: number): Process | null {
  if (process.platform === 'linux') return readOnLinux(pid)
  if (process.platform === 'win32') return listOnce().find(one => one.pid === pid) ?? null
  try {
    return askPs(['-p', `${pid}`])[0] ?? null
  } catch {
    return null
  }
}
/**
 * Tells if a process is held up by a disk, such as a network drive whose server is being restarted. Always false, except on Linux.
 */
export function waitsForDisk(pid: number | undefined): boolean {
  try {
    return /\) D [^)]*$/.test(readFileSync(`/proc/${pid}/stat`, 'latin1'))
  } catch {
    return false
  }
}
export function listProcesses(): Process[] {
  if (process.platform !== 'linux') return listOnce()
  return readdirSync('/proc').flatMap(name => (/^\d+$/.test(name) && readOnLinux(Number(name))) || [])
}
const MAX_NAME = 60
/** Names a process for the person by its command, such as "node worker.js". */
export function describeProcess({ name, pid }: Process): string {
  try {
    const [program = '', ...rest] = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0')
    const command = [basename(program), ...rest]
      .join(' ')
      .replaceAll(/[\s\p{Cc}]+/gu, ' ')
      .trim()
    return command.length > MAX_NAME ? `${command.slice(0, MAX_NAME)}…` : command || name
  } catch {
    return name
  }
}
export function isRunning(pid: number): boolean {
  if (process.platform !== 'win32') return readProcess(pid) !== null
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
/**
 * Tells if a listed process still runs. Its id alone doesn't tell that after a while: many systems count only to 32,768, and then give
 * the ids of ended processes to others.
 */
export const isStillRunning = ({ pid, startTicks }: Process): boolean =>
  readProcess(pid)?.startTicks === startTicks
/** Returns all processes that a process has started, directly or not. */
export function listDescendants(pid: number, processes: readonly Process[] = listProcesses()): Process[] {
  const own = processes.filter(({ parent }) => parent === pid)
  return own.flatMap(one => [one, ...listDescendants(one.pid, processes)])
}
