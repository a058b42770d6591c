import { execFile, execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'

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
  /** Start of the process, in hundredths of a second. macOS tells only whole seconds. Always 0 on Windows. */
  startTicks: number
}

const MAX_TEXT = 64 * 1024 * 1024
/**
 * Environment with which `ps` writes times in English, and letters such as "ü" as they are. If Orvo was started from the Dock of
 * macOS, no language is set, and `ps` would write codes in place of such letters.
 */
const forPs = () => ({ ...process.env, LC_ALL: '', LC_CTYPE: 'en_US.UTF-8', LC_TIME: 'C' })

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
/** How `ps` of BSD and macOS writes the time of a start, such as "Sat Jan  2 18:06:49 2027". */
const START = String.raw`\w+ \w+ +\d+ [\d:]+ \d+`
const PS_LINE = new RegExp(String.raw`^\s*(\S+)((?:\s+-?\d+){4})\s+(${START})\s+(.+)$`)
function askPs(which: readonly string[]): Process[] {
  const columns = 'stat=,pid=,ppid=,pgid=,tpgid=,lstart=,comm='
  // Without "-ww", macOS cuts each line after 79 letters, and most programs' paths with it.
  const args = ['-ww', ...which, '-o', columns]
  return execFileSync('ps', args, { encoding: 'utf8', env: forPs(), maxBuffer: MAX_TEXT })
    .split('\n')
    .flatMap(line => {
      const [, state, ids, start, path] = PS_LINE.exec(line) ?? []
      if (!state || state.startsWith('Z')) return []
      const numbers = ids!.trim().split(/\s+/).map(Number)
      const [pid, parent, group, front] = numbers as [number, number, number, number]
      // macOS tells only for a session's first process ("s") which session it is in. Programs in the same terminal name the same group
      // in its foreground, and most others are in the group of the first one.
      const isInOther = group === pid && !state.includes('s')
      const session = front > 0 ? front : isInOther ? 0 : group
      const startTicks = Date.parse(start!) / 10
      return { pid, name: path!.split('/').at(-1)!, parent, group, session, front, startTicks }
    })
}
/** Windows has no program that lists processes with their parents quickly: PowerShell needs a second. This one needs 20 ms. */
function askWindows(): Process[] {
  const folder = dirname(createRequire(import.meta.url).resolve('ps-list'))
  const program = join(folder, 'vendor', `fastlist-0.3.0-${process.arch === 'x64' ? 'x64' : 'x86'}.exe`)
  const processes = execFileSync(program, { encoding: 'utf8', windowsHide: true })
    .split(/\r?\n/)
    .filter(Boolean)
    .map(line => {
      const [pid, parent, name] = line.split('\t') as [string, string, string]
      const none = { group: 0, session: 0, front: 0, startTicks: 0 }
      return { ...none, pid: Number(pid), parent: Number(parent), name: name.replace(/\.exe$/i, '') }
    })
  const places = new Map(processes.map(({ pid }, place) => [pid, place]))
  // Windows lists processes in the order of their start, and uses the ids of ended ones again. So a parent that is listed later is no
  // parent. Otherwise the desktop itself could count as started by an agent, and end with that agent.
  return processes.map((one, place) => (places.get(one.parent)! > place ? { ...one, parent: 0 } : one))
}
let listed: Process[] | undefined
/** Returns one list to all that ask in the same turn of the event loop, because other systems than Linux start a program for each. */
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

/** Asks `ps` for a fact about a process. Throws if the process has ended. */
const askFact = (pid: number, column: string, ...more: string[]) =>
  execFileSync('ps', ['-ww', ...more, '-o', `${column}=`, '-p', `${pid}`], {
    encoding: 'utf8',
    env: forPs(),
    stdio: ['ignore', 'pipe', 'ignore'],
  }).trimEnd()
/**
 * Reads the arguments of a process, with a null character between them. macOS and Windows don't tell where one ends, so there only
 * the program and its options are apart from the rest. Empty if the process has ended.
 */
export function readArguments(pid: number): string {
  try {
    if (process.platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
    if (process.platform === 'win32') return readProcess(pid)?.name ?? ''
    // `ps` writes the end of a line as a code.
    const command = askFact(pid, 'command').replaceAll(String.raw`\012`, '\n')
    const [, start = '', rest = ''] = /^(\S+(?: -\S+)* ?)([^]*)$/.exec(command) ?? []
    return start.replaceAll(' ', '\0') + rest
  } catch {
    return ''
  }
}
/** Reads the variables with which a process was started, after its arguments on macOS. Empty if the system doesn't tell. */
export function readEnvironment(pid: number): string {
  try {
    if (process.platform === 'linux') return readFileSync(`/proc/${pid}/environ`, 'latin1')
    return process.platform === 'win32' ? '' : askFact(pid, 'command', '-E')
  } catch {
    return ''
  }
}
/** Works like `readEnvironment`, for many processes at a time. */
export async function readEnvironments(processes: readonly Process[]): Promise<Map<number, string>> {
  if (process.platform === 'win32') return new Map()
  if (process.platform === 'linux') {
    const read = ({ pid }: Process) => readFile(`/proc/${pid}/environ`, 'latin1').catch(() => '')
    return new Map(await Promise.all(processes.map(async one => [one.pid, await read(one)] as const)))
  }
  const args = ['-A', '-E', '-ww', '-o', 'pid=,command=']
  const { stdout } = await promisify(execFile)('ps', args, { env: forPs(), maxBuffer: MAX_TEXT })
  return new Map([...stdout.matchAll(/^ *(\d+) (.*)$/gm)].map(([, pid, text]) => [Number(pid), text!]))
}
/** Reads the numbers of the signals that a process ignores, as bits. */
export function readIgnoredSignals(pid: number): bigint {
  if (process.platform === 'win32') return 0n
  try {
    const text =
      process.platform === 'linux'
        ? /^SigIgn:\s*(\w+)$/m.exec(readFileSync(`/proc/${pid}/status`, 'latin1'))![1]!
        : askFact(pid, 'sigignore').trim()
    return BigInt(`0x${text}`)
  } catch {
    return 0n
  }
}
/**
 * Runs `lsof` and returns its output with all names as they are. Where no language is set, `lsof` writes letters such as "ü" as codes
 * of their bytes ("\xc3\xbc"). Blanks in a program's name are always such codes, and backslashes are doubled.
 */
export function askLsof(args: readonly string[], timeout?: number): string {
  const told = execFileSync('lsof', args, {
    encoding: 'latin1',
    maxBuffer: 4 * MAX_TEXT,
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout,
  })
  const bytes = told.replaceAll(/\\(?:\\|x([\da-f]{2}))/g, (_, code?: string) =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : '\\',
  )
  return Buffer.from(bytes, 'latin1').toString()
}
const PLACES = {
  folder: ['cwd', 'cwd'],
  output: ['fd/1', '1'],
  errors: ['fd/2', '2'],
  /** The script that a bash runs, or its terminal. */
  script: ['fd/255', '255'],
} as const
/** Finds the working folder of a process, or a file that it has open. Null if the system doesn't tell. */
export function findOpenPlace(pid: number, which: keyof typeof PLACES): string | null {
  if (process.platform === 'win32') return null
  const [link, name] = PLACES[which]
  try {
    if (process.platform === 'linux') return readlinkSync(`/proc/${pid}/${link}`)
    const told = askLsof(['-a', '-d', name, '-Fn', '-p', `${pid}`])
    return /^n(.+)$/m.exec(told)?.[1] ?? null
  } catch {
    return null
  }
}
/** Reads the script that a bash runs. Empty for other programs, and for a script that was given as an argument. */
export function readBashScript(pid: number): string {
  try {
    // The link leads to the script also if an editor has replaced the file since.
    const file = process.platform === 'linux' ? `/proc/${pid}/fd/255` : findOpenPlace(pid, 'script')
    // Reading a terminal would take what is typed.
    return file && statSync(file).isFile() ? readFileSync(file, 'latin1') : ''
  } catch {
    return ''
  }
}

const MAX_NAME = 60
/** Names a process for the person by its command, such as "node worker.js". */
export function describeProcess({ name, pid }: Process): string {
  const [program = '', ...rest] = readArguments(pid).split('\0')
  const command = [basename(program), ...rest]
    .join(' ')
    .replaceAll(/[\s\p{Cc}]+/gu, ' ')
    .trim()
  return command.length > MAX_NAME ? `${command.slice(0, MAX_NAME)}…` : command || name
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
/**
 * Returns the `startTicks` of a process that starts at a given time. Linux counts them since the machine's boot, so the time is converted
 * by this process's own start, which is known in both forms.
 */
export function startTicksAt(timeMs: number): number {
  if (process.platform === 'darwin') return Math.floor(timeMs / 1000) * 100
  const own = readProcess(process.pid)
  return own ? own.startTicks + (timeMs - performance.timeOrigin) / 10 : Infinity
}
/** Returns all processes that a process has started, directly or not. */
export function listDescendants(pid: number, processes: readonly Process[] = listProcesses()): Process[] {
  const own = processes.filter(({ parent }) => parent === pid)
  return own.flatMap(one => [one, ...listDescendants(one.pid, processes)])
}
