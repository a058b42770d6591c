import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { readdir as readdirLater, readFile as readFileLater } from 'node:fs/promises'

interface Program {
  pid: number
  parent: number
  /** Id of the process group. A shell puts each command into a group of its own. */
  group: number
  /** Id of the process group in the foreground of the terminal. */
  front: number
  /** True for a zombie: the process has ended, but its parent hasn't read its exit code yet. */
  isGone: boolean
}

function readProgram(pid: number): Program | null {
  try {
    const text = readFileSync(`/proc/${pid}/stat`, 'latin1')
    // The process's name comes first. It may contain anything, also blanks and brackets, so the rest is read from the last
    // bracket on.
    const [state, ...ids] = text.slice(text.lastIndexOf(')') + 2).split(' ', 6)
    const [parent, group, , , front] = ids.map(Number)
    return { pid, parent: parent!, group: group!, front: front!, isGone: state === 'Z' || state === 'X' }
  } catch {
    return null
  }
}
function listPrograms(): Program[] {
  if (process.platform === 'linux')
    return readdirSync('/proc').flatMap(name => (/^\d+$/.test(name) && readProgram(Number(name))) || [])
  if (process.platform === 'win32') return []
  const columns = 'stat=,pid=,ppid=,pgid=,tpgid='
  const lines = execFileSync('ps', ['-Ao', columns], { encoding: 'utf8' }).trim().split('\n')
  return lines.map(line => {
    const [state, ...ids] = line.trim().split(/\s+/)
    const [pid, parent, group, front] = ids.map(Number)
    return { pid: pid!, parent: parent!, group: group!, front: front!, isGone: state!.startsWith('Z') }
  })
}

function withDescendants(pids: readonly number[], programs: readonly Program[]): number[] {
  const found = new Set(pids)
  for (const one of found) for (const { pid, parent } of programs) if (parent === one) found.add(pid)
  return [...found]
}
/** Returns all processes that a process has started, directly or not. Includes those that have left its session. */
export const listDescendants = (pid: number): number[] => withDescendants([pid], listPrograms()).slice(1)
/** Returns the processes of the command in the foreground of a shell's terminal. Empty if the shell waits at its prompt. */
export function listCommandInFront(shell: number): number[] {
  const programs = listPrograms()
  const own = programs.find(({ pid }) => pid === shell)
  if (!own || own.front === own.group) return []
  const inFront = programs.filter(({ group }) => group === own.front).map(({ pid }) => pid)
  return withDescendants(inFront, programs)
}
/** Tells if a process has started others. On Windows, where processes aren't listed, the answer is always yes. */
export function hasStartedAnything(pid: number): boolean {
  return process.platform === 'win32' || listDescendants(pid).length > 0
}
export function isRunning(pid: number): boolean {
  if (process.platform === 'linux') return readProgram(pid)?.isGone === false
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** False on Windows, which doesn't tell which process is in a terminal's foreground. */
export const canTellFront = process.platform !== 'win32'
/** Tells if the process itself is in the foreground of its terminal, and not one that it has started. */
export function isInFront(pid: number): boolean {
  try {
    if (process.platform === 'linux') {
      const program = readProgram(pid)
      return program !== null && program.group === program.front
    }
    if (process.platform === 'win32') return false
    const groups = execFileSync('ps', ['-o', 'pgid=,tpgid=', '-p', `${pid}`], { encoding: 'utf8' })
    const [group, front] = groups.trim().split(/\s+/)
    return group === front
  } catch {
    return false
  }
}

/** Matches the prompts of PowerShell and cmd, which name the current folder. */
const WINDOWS_PROMPT = /([a-z]:\\[^<>|"*?]*)> ?$/i
/** Finds the current folder of a shell. Windows doesn't tell it, so there it is read from the shell's prompt, if that was printed last. */
export function findShellFolder(pid: number, lastLine: string): string | null {
  if (process.platform === 'win32') return WINDOWS_PROMPT.exec(lastLine)?.[1] ?? null
  try {
    if (process.platform === 'linux') return readlinkSync(`/proc/${pid}/cwd`)
    const told = execFileSync('lsof', ['-a', '-d', 'cwd', '-Fn', '-p', `${pid}`], { encoding: 'utf8' })
    return /^n(.+)$/m.exec(told)?.[1] ?? null
  } catch {
    return null
  }
}

/**
 * Environment variable that all processes of a script inherit. By it, those can be found that have left the script's session and
 * process tree.
 */
const MARK = 'ORVO_SCRIPT_RUN'
/** Matches libraries that programs with windows load. */
const DRAWS = /\/lib(X11|xcb|wayland-client)\.so/

export const markRun = (run: string): Record<string, string> => ({ [MARK]: run })

/**
 * Finds the processes that a script has started in the background. Always empty, except on Linux. Programs with windows are left
 * out, because a browser or editor that the script has opened should stay open.
 */
export async function listBackground(run: string): Promise<number[]> {
  if (process.platform !== 'linux') return []
  const found: number[] = []
  for (const name of await readdirLater('/proc')) {
    if (!/^\d+$/.test(name) || Number(name) === process.pid) continue
    const read = (file: string) => readFileLater(`/proc/${name}/${file}`, 'latin1').catch(() => '')
    if (!(await read('environ')).split('\0').includes(`${MARK}=${run}`)) continue
    if (!DRAWS.test(await read('maps'))) found.push(Number(name))
  }
  return found
}
/** Ends processes of a script that were left when the backend was killed. */
export async function endRun(run: string): Promise<void> {
  for (const [signal, patience] of [
    ['SIGTERM', 2000],
    ['SIGKILL', 0],
  ] as const) {
    const left = await listBackground(run)
    for (const pid of left)
      try {
        process.kill(pid, signal)
      } catch {
        // The process has ended already.
      }
    if (!left.length) return
    await new Promise(resolve => setTimeout(resolve, patience))
  }
}
