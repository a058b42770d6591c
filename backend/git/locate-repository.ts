import { AsyncLocalStorage } from 'node:async_hooks'
import { resolve } from 'node:path'

export interface Repository {
  root: string
  /** Folder of the checkout's own state, such as its index. */
  gitDir: string
  /** Folder that all worktrees of the repository share, with the branches. */
  commonDir: string
}

/** Runs a git command without the programs that the repository's settings name. */
export type AskGit = (cwd: string, args: readonly string[]) => Promise<string>

interface Command {
  /** Cached by folder. Null after the command, because watchers that it started keep running in its context. */
  located: Map<string, Promise<Repository>> | null
}
const commands = new AsyncLocalStorage<Command>()

/** Caches the location of repositories for the duration of `run`. */
export async function inOneCommand<T>(run: () => Promise<T>): Promise<T> {
  const command: Command = { located: new Map() }
  try {
    return await commands.run(command, run)
  } finally {
    command.located = null
  }
}

export function locateRepository(cwd: string, ask: AskGit): Promise<Repository> {
  const located = commands.getStore()?.located
  const known = located?.get(cwd)
  if (known) return known
  const places = ['--show-toplevel', '--absolute-git-dir', '--path-format=absolute', '--git-common-dir']
  const found = ask(cwd, ['rev-parse', ...places]).then(output => {
    // Git for Windows writes C:/…, Node C:\…
    const named = output.split(/\r?\n/).filter(Boolean)
    const [root = cwd, gitDir = cwd, commonDir = gitDir] = named.map(path => resolve(path))
    located?.set(root, found)
    return { root, gitDir, commonDir }
  })
  located?.set(cwd, found)
  // Failures aren't cached, because the command itself may create the repository.
  found.catch(() => located?.delete(cwd))
  return found
}
