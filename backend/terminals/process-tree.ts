import { findOpenPlace, listDescendants, listProcesses, readProcess } from '@system/processes.ts'

/**
 * Tells if a shell has started anything that still runs, apart from programs called `besides`. True if the system doesn't tell, so that
 * nothing is ended unasked.
 */
export function hasStartedAnything(shell: number, besides?: string): boolean {
  try {
    const own = readProcess(shell)?.name
    // The `bash.exe` in Git's folder `bin` only starts the real one, and waits for it.
    return listDescendants(shell).some(
      ({ name }) => name !== besides && (process.platform !== 'win32' || name !== own),
    )
  } catch (error) {
    console.error('[terminals]', error)
    return true
  }
}
/** False on Windows, which doesn't tell which process is in a terminal's foreground. */
export const canTellFront = process.platform !== 'win32'
/** Tells if the process itself is in the foreground of its terminal, and not one that it has started. */
export function isInFront(pid: number): boolean {
  const own = readProcess(pid)
  return own !== null && own.group === own.front
}

/** Lists the background jobs of a shell: what it has started in groups of their own that aren't in the foreground. */
export const listJobs = (shell: number): number[] =>
  listProcesses().flatMap(({ front, group, parent, pid }) =>
    parent === shell && group === pid && group !== front ? pid : [],
  )

/** Matches the prompts of PowerShell and cmd, which name the current folder. */
const WINDOWS_PROMPT = /([a-z]:\\[^<>|"*?]*)> ?$/i
/** Finds the current folder of a shell. Windows doesn't tell it, so there it is read from the shell's prompt, if that was printed last. */
export function findShellFolder(pid: number, lastLine: string): string | null {
  if (process.platform === 'win32') return WINDOWS_PROMPT.exec(lastLine)?.[1] ?? null
  return findOpenPlace(pid, 'folder')
}
