import { type ChildProcess, execFile } from 'node:child_process'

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
