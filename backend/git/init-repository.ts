import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { homeFolder, toRealPath } from '@system/places.ts'
import { requireNotBare } from './bare-repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { noteMadeRepository } from './trust.ts'

export async function initRepository({ cwd }: { cwd: string }): Promise<null> {
  await requireNotBare(cwd)
  // Git would keep the existing one, which may come from a stranger, and turn a bare one into an ordinary one.
  if (existsSync(join(cwd, '.git')))
    throw new GitError(
      'This folder already has a repository. To begin a new one, move its ".git" away first.',
    )
  if (isPathInside(homeFolder(), toRealPath(cwd)))
    throw new GitError(
      'This folder holds all that you own, so nothing was created: a repository here would take in your keys and photos. Make a folder for your project, and open that one.',
    )
  await runGit(cwd, ['init', '--quiet'])
  noteMadeRepository(cwd)
  return null
}
