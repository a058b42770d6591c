import { findHead } from './branch-of-folder.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'

/** Returns the name of the checked-out branch. Null when HEAD is detached. */
export async function currentBranch(cwd: string): Promise<string | null> {
  const { text } = findHead(cwd)
  const [, name] = /^ref: refs\/heads\/(.+)$/m.exec(text) ?? []
  // In repositories with git's newer way to store branches, the file names none.
  if (name && name !== '.invalid') return name
  // `--short` isn't used, because git adds "heads/" to the name when a tag is called the same.
  const head = await runGit(cwd, ['symbolic-ref', '--quiet', 'HEAD'], { goodCodes: [1] })
  return head.trim().replace(/^refs\/heads\//, '') || null
}

/** Refuses to go on if another branch was checked out since the request began. It may have waited for a remote or a person. */
export async function requireStill(
  root: string,
  /** The branch that has to be checked out. Undefined accepts any. */
  branch: string | null | undefined,
  left: string,
): Promise<void> {
  if (branch !== undefined && (await currentBranch(root)) !== branch)
    throw new GitError(`${branch ?? 'This commit'} is not checked out any more, so ${left}.`)
}
