import { type ChildProcess, execFile } from 'node:child_process'
import { basename } from 'node:path'
import { promisify } from 'node:util'

/** For whoever starts a program that is to end with all that it has started. */
export const ownTree = (): { detached: boolean; windowsHide: true } => ({
  // On Windows that would open a console; there the tree is known without.
  detached: process.platform !== 'win32',
  windowsHide: true,
})

/** Tells a program that was started so, and all that it has started, to end. Windows knows no asking: there they do at once. */
export function signalTree(child: ChildProcess, signal: 'SIGTERM' | 'SIGKILL'): void {
  const { pid } = child
  if (pid === undefined) return
  if (process.platform === 'win32') {
    // Its number may be another program's by now.
    if (child.exitCode !== null || child.signalCode !== null) return
    execFile('taskkill', ['/T', '/F', '/PID', String(pid)], { windowsHide: true }, error => {
      if (error) child.kill('SIGKILL')
    })
    return
  }
  try {
    process.kill(-pid, signal)
  } catch {
    // It has ended already.
  }
}

const ON_WINDOWS =
  'Get-CimInstance Win32_Process | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $($_.Name)" }'
async function listPrograms(): Promise<{ pid: number; parent: number; name: string }[]> {
  const [file, args] =
    process.platform === 'win32'
      ? (['powershell', ['-NoProfile', '-Command', ON_WINDOWS]] as const)
      : (['ps', ['-Ao', 'pid=,ppid=,comm=']] as const)
  const { stdout } = await promisify(execFile)(file, args, { maxBuffer: 16 * 1024 * 1024, windowsHide: true })
  return stdout.split('\n').flatMap(line => {
    const [, pid, parent, name] = /^\s*(\d+)\s+(\d+)\s+(.+?)\s*$/.exec(line) ?? []
    return name ? { pid: Number(pid), parent: Number(parent), name: basename(name, '.exe') } : []
  })
}
/** What doesn't listen by then is ended. Until then a hook may give back the changes that it has put aside. */
const TIDY_MS = 20_000
/**
 * Tells what a program has started to end with all below it, but not the program, which goes on from there in its own way. What has
 * the same name is a part of it. To be called until the program has ended: `told` keeps who was told when.
 */
export async function signalStarted(
  child: ChildProcess,
  program: string,
  told: Map<number, number>,
): Promise<void> {
  const programs = await listPrograms().catch(() => null)
  // Who can't be told from the program is ended with it.
  if (!programs) return signalTree(child, 'SIGTERM')
  const startedBy = (pid: number) => programs.filter(({ parent }) => parent === pid)
  const parts = programs.filter(({ pid }) => pid === child.pid)
  // Each program on Windows has one of these for its output.
  const isPart = ({ name }: { name: string }) => name === program || name === 'conhost'
  for (const { pid } of parts) parts.push(...startedBy(pid).filter(isPart))
  const now = performance.now()
  for (const { pid } of parts.flatMap(part => startedBy(part.pid)).filter(one => !isPart(one))) {
    const toldAt = told.get(pid)
    if (toldAt !== undefined && now - toldAt < TIDY_MS) continue
    if (toldAt === undefined) told.set(pid, now)
    const tree = [pid]
    for (const one of tree) tree.push(...startedBy(one).map(below => below.pid))
    for (const one of tree)
      try {
        process.kill(one, toldAt === undefined ? 'SIGTERM' : 'SIGKILL')
      } catch {
        // It has ended already.
      }
  }
}
