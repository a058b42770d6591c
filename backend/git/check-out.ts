import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { allOrNothing, listTouched } from './all-or-nothing.ts'
import { findCommit, requireRepository } from './repository.ts'
import { type GitError, LEFT_OUT, runGit } from './run-git.ts'
import { withSubmodules } from './submodules.ts'
import { noteOwnBranch } from './worktrees/own-branch.ts'

/** Logs a failed post-checkout hook. It is no error for the caller, because git runs this hook after the checkout is done. */
const noteHook = (error: unknown) =>
  console.error('[git] checked out, but a hook failed:', (error as GitError).output || error)

export async function switchTo(root: string, ...args: readonly string[]): Promise<void> {
  const readPlace = async () => {
    const branch = (await runGit(root, ['symbolic-ref', '--quiet', 'HEAD'], { goodCodes: [1] })).trim()
    return { branch, commit: await findCommit(root, 'HEAD') }
  }
  const before = await readPlace()
  const after =
    (await findCommit(root, `refs/heads/${args.at(-1)}`)) ?? (await findCommit(root, args.at(-1)!))
  const files = before.commit && after ? await listTouched(root, 'diff-tree', before.commit, after) : []
  const move = async () => {
    try {
      await runGit(root, ['switch', '--quiet', ...args])
    } catch (error) {
      const { branch, commit } = await readPlace()
      if (branch === before.branch && commit === before.commit) throw error
      if (!LEFT_OUT.test((error as GitError).output)) return noteHook(error)
      // Git has checked out the branch without some of its files.
      await runGit(
        root,
        before.branch
          ? ['symbolic-ref', 'HEAD', before.branch]
          : ['update-ref', '--no-deref', 'HEAD', before.commit!],
      )
      const isNew = args.includes('--create')
      if (isNew) await runGit(root, ['branch', '-D', '--', branch.replace('refs/heads/', '')])
      throw error
    }
  }
  const repository = await requireRepository(root)
  await withSubmodules(root, () => allOrNothing(repository, files, move))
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
}
