import { AsyncLocalStorage } from 'node:async_hooks'
import { resolve } from 'node:path'

export interface Repository {
  /** The top folder of the checkout. */
  root: string
  /** Where this checkout's own state lies, such as its index. */
  gitDir: string
  /** Where the branches lie; all checkouts of the repository share it. */
  commonDir: string
}

/** Runs a git command that starts none of the repository's own programs. */
export type AskGit = (cwd: string, args: readonly string[]) => Promise<string>

interface Command {
  /** By folder; gone with the end of the command, as watchers that it started live on. */
  located: Map<string, Promise<Repository>> | null
}
const commands = new AsyncLocalStorage<Command>()

/** All functions that take part in a command share one answer to where the repository of a folder lies. */
export async function inOneCommand<T>(run: () => Promise<T>): Promise<T> {
  const command: Command = { located: new Map() }
  try {
    return await commands.run(command, run)
  } finally {
    command.located = null
  }
}

/** The checkout around a folder; fails as git does where there is none. */
export function locateRepository(cwd: string, ask: AskGit): Promise<Repository> {
  const located = commands.getStore()?.located
  const known = located?.get(cwd)
  if (known) return known
  const places = ['--show-toplevel', '--absolute-git-dir', '--path-format=absolute', '--git-common-dir']
  const found = ask(cwd, ['rev-parse', ...places]).then(output => {
    // Git for Windows writes C:/…, everybody else C:\…
    const named = output.split(/\r?\n/).filter(Boolean)
    const [root = cwd, gitDir = cwd, commonDir = gitDir] = named.map(path => resolve(path))
    located?.set(root, found)
    return { root, gitDir, commonDir }
  })
  located?.set(cwd, found)
  // The command itself may be about to make a repository there.
  found.catch(() => located?.delete(cwd))
  return found
}
