import { AsyncLocalStorage } from 'node:async_hooks'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { toRealPath } from '@system/places.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'

export interface Repository {
  root: string
  /** Folder of the checkout's own state, such as its index. Each worktree has its own. */
  gitDir: string
  /** Folder that all worktrees of the repository share, with the branches. */
  commonDir: string
}

interface Command {
  /**
   * Repositories found so far, by folder. Set to null when the command ends, because watchers started by it keep running in its
   * context and would read old values.
   */
  located: Map<string, Promise<Repository>> | null
}
const commands = new AsyncLocalStorage<Command>()

/** While `run` runs, each folder's repository is located only once. */
export async function inOneCommand<T>(run: () => Promise<T>): Promise<T> {
  const command: Command = { located: new Map() }
  try {
    return await commands.run(command, run)
  } finally {
    command.located = null
  }
}

export function locateRepository(cwd: string): Promise<Repository> {
  const located = commands.getStore()?.located
  const known = located?.get(cwd)
  if (known) return known
  const places = ['--show-toplevel', '--absolute-git-dir', '--path-format=absolute', '--git-common-dir']
  const found = runGit(cwd, ['rev-parse', ...places]).then(output => {
    const named = output.split(/\r?\n/).filter(Boolean)
    const [root = cwd, gitDir = cwd, commonDir = gitDir] = named.map(path => toRealPath(path))
    // All later commands start in that folder.
    if (!existsSync(join(root, '.git')))
      throw new GitError(
        `This repository's files are in ${root} (core.worktree), where nothing leads back to it. Use it in a terminal.`,
        'needsTerminal',
      )
    located?.set(root, found)
    return { root, gitDir, commonDir }
  })
  located?.set(cwd, found)
  // Failures aren't cached, because the command itself may create the repository later.
  found.catch(() => located?.delete(cwd))
  return found
}
