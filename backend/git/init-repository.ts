import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { requireNotBare } from './bare-repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { trustRepository } from './trust.ts'

export async function initRepository({ cwd }: { cwd: string }): Promise<null> {
  await requireNotBare(cwd)
  // Git would keep the existing one, which may come from a stranger, and turn a bare one into an ordinary one.
  if (existsSync(join(cwd, '.git')))
    throw new GitError(
      'This folder already has a repository. To begin a new one, move its ".git" away first.',
    )
  await runGit(cwd, ['init', '--quiet'])
  trustRepository(cwd)
  return null
}
