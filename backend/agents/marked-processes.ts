import { createHash, randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'

/** Environment variable that all processes of an agent inherit, even if they leave its process group. */
const MARK = 'ORVO_AGENT_RUN'
const profile = createHash('sha256')
  .update(process.env.ORVO_DATA ?? '')
  .digest('hex')
  .slice(0, 16)
const ours = `${profile}.${randomUUID()}`

export interface RunMark {
  env: Record<string, string>
  value: string
}
export function createRunMark(): RunMark {
  const value = `${ours}.${randomUUID()}`
  return { env: { [MARK]: value }, value }
}

/** Finds processes by their mark. Works only on Linux, where a process's environment can be read by others. */
async function* listMarked(fits: (value: string) => boolean): AsyncGenerator<number> {
  if (process.platform !== 'linux') return
  const names = await readdir('/proc').catch(() => [])
  for (const name of names) {
    if (!/^\d+$/.test(name) || Number(name) === process.pid) continue
    const environment = await readFile(`/proc/${name}/environ`, 'latin1').catch(() => '')
    const value = environment.split('\0').find(entry => entry.startsWith(`${MARK}=`))
    if (value && fits(value.slice(MARK.length + 1))) yield Number(name)
  }
}
export function sendSignal(pid: number, signal: 'SIGTERM' | 'SIGKILL'): void {
  try {
    process.kill(pid, signal)
  } catch {
    // The process has ended already.
  }
}
async function endMarked(fits: (value: string) => boolean): Promise<void> {
  for await (const pid of listMarked(fits)) sendSignal(pid, 'SIGKILL')
}

export interface MarkedProcess {
  pid: number
  parent: number
  /** Start of the process, in clock ticks since the computer was started. */
  startTicks: number
  command: string
}
/** Returns the command that an agent was told to run. Claude Code runs it within a script that prepares the shell. */
export function withoutScript(command: string): string {
  const [, told] = / eval '(.*)' < \/dev\/null && pwd /s.exec(command) ?? []
  return told?.replaceAll(`'"'"'`, "'") ?? command
}
/** Reads a process's parent, start time and command. Null if it has ended. */
export async function readProcess(pid: number): Promise<MarkedProcess | null> {
  const stat = await readFile(`/proc/${pid}/stat`, 'latin1').catch(() => '')
  // The program's name stands in brackets, and may contain spaces and brackets itself. So the rest is read from the last bracket
  // on.
  const [state, parent, ...rest] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  if (!state || state === 'Z') return null
  const line = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')
  const command = withoutScript(line.split('\0').filter(Boolean).join(' '))
  return { pid, parent: Number(parent), startTicks: Number(rest[17]), command }
}
export async function listRun({ value }: RunMark): Promise<MarkedProcess[]> {
  const found: MarkedProcess[] = []
  for await (const pid of listMarked(known => known === value)) {
    const known = await readProcess(pid)
    if (known) found.push(known)
  }
  return found
}
export const endRun = ({ value }: RunMark): Promise<void> => endMarked(found => found === value)
/** Ends agents that were left running when the backend was killed, with all their processes. */
export const endLeftOvers = (): Promise<void> =>
  endMarked(found => found.startsWith(`${profile}.`) && !found.startsWith(ours))
