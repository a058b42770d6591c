import { findCommit } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'

/** Returns a free name for a new branch: the given one, with a number appended if it is taken. */
export async function findFreeBranch(cwd: string, name: string): Promise<string> {
  await runGit(cwd, ['check-ref-format', `refs/heads/${name}`]).catch(() => {
    throw new GitError(`“${name}” can't be the name of a branch. Check the branch prefix in the settings.`)
  })
  let free = name
  for (let n = 2; await findCommit(cwd, `refs/heads/${free}`); n++) free = `${name}-${n}`
  return free
}
