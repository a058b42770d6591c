import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'

interface Program {
  pid: number
  parent: number
  /** Ended, but its parent has yet to ask how. */
  isGone: boolean
}

function readProgram(pid: number): Program | null {
  try {
    const text = readFileSync(`/proc/${pid}/stat`, 'latin1')
    // The name before may hold anything, blanks and brackets included.
    const [state, parent] = text.slice(text.lastIndexOf(')') + 2).split(' ')
    return { pid, parent: Number(parent), isGone: state === 'Z' || state === 'X' }
  } catch {
    return null
  }
}
function listPrograms(): Program[] {
  if (process.platform === 'linux')
    return readdirSync('/proc').flatMap(name => (/^\d+$/.test(name) && readProgram(Number(name))) || [])
  if (process.platform === 'win32') return []
  const lines = execFileSync('ps', ['-Ao', 'pid=,ppid=,stat='], { encoding: 'utf8' }).trim().split('\n')
  return lines.map(line => {
    const [pid, parent, state] = line.trim().split(/\s+/)
    return { pid: Number(pid), parent: Number(parent), isGone: state!.startsWith('Z') }
  })
}

/** What a program has started and what that has started, also in sessions of their own. */
export function listDescendants(pid: number): number[] {
  const programs = listPrograms()
  const found = [pid]
  for (const one of found)
    for (const { pid: child, parent } of programs) if (parent === one) found.push(child)
  return found.slice(1)
}
/** Whether what it has started still runs; taken for granted where the system isn't asked. */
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
