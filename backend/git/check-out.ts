import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pluralizeCount } from '@shared/count-text.ts'
import { giveBack } from './give-back.ts'
import { requireNothingOverwritten } from './overwrites.ts'
import { findCommit, requireRepository } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit, WAS_WRITING } from './run-git.ts'
import { withSubmodules } from './submodules.ts'
import { noteFiles } from './worktrees/noted-files.ts'
import { noteOwnBranch } from './worktrees/own-branch.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

/** Logs a failed post-checkout hook. It is no error for the caller, because git runs this hook after the checkout is done. */
const noteHook = (error: unknown) =>
  console.error('[git] checked out, but a hook failed:', (error as GitError).output || error)

export async function switchTo(root: string, ...args: readonly string[]): Promise<void> {
  const readPlace = async () =>
    (await runGit(root, ['symbolic-ref', '--quiet', 'HEAD'], { goodCodes: [1] })) +
    (await findCommit(root, 'HEAD'))
  const before = await readPlace()
  // A new branch without another start begins at the commit that is checked out.
  const name = args.at(-2) === '--create' ? 'HEAD' : args.at(-1)!
  const target = (await findCommit(root, `refs/heads/${name}`)) ?? (await findCommit(root, name))
  const repository = await requireRepository(root)
  if (target) await requireNothingOverwritten(repository, target)
  await withSubmodules(root, async () => {
    try {
      await runGit(root, ['switch', '--quiet', ...args])
    } catch (fault) {
      const error = fault as GitError
      if ((await readPlace()) === before) return await giveBack(repository, error, target)
      if (!WAS_WRITING.test(error.output)) return noteHook(error)
      const count = error.output.split('\n').filter(line => WAS_WRITING.test(line)).length
      throw new GitError(
        `This is checked out, but ${pluralizeCount(count, 'file')} couldn't be written. Discard what has changed there to try again: ${error.message}`,
      )
    }
  })
}

/**
 * Adds a worktree. When `git worktree add` fails, git removes the folder itself, but not the branch that it created. If the
 * folder is still there, only a hook failed.
 */
export async function addWorktreeFolder(cwd: string, path: string, args: readonly string[]): Promise<void> {
  await runGit(cwd, ['worktree', 'add', ...args]).catch(async (error: unknown) => {
    if (/^fatal: .* already exists/m.test((error as GitError).output)) throw error
    if (existsSync(join(path, '.git'))) return noteHook(error)
    const option = args.indexOf('-b')
    if (option >= 0) await runGit(cwd, ['branch', '-D', '--', args[option + 1]!]).catch(() => {})
    throw error
  })
  await noteOwnBranch(path)
  // Git compares a file's content each time if it is as old as the index, to the second. For a film, that takes as long as copying it.
  await runGit(path, ['update-index', '-q', '--refresh'], { goodCodes: [1] })
  const { entries } = await readGitStatus({ root: path }, 'all')
  const repository = await requireRepository(path)
  if (entries.length)
    noteFiles(
      repository,
      'firstFiles',
      entries.map(entry => entry.path),
    )
}
