import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { findCommit } from './repository.ts'
import { type GitError, runGit } from './run-git.ts'

/** Logs a failed post-checkout hook. It is no error for the caller, because git runs this hook after the checkout is done. */
const noteHook = (error: unknown) =>
  console.error('[git] checked out, but a hook failed:', (error as GitError).output || error)

export async function switchTo(root: string, ...args: readonly string[]): Promise<void> {
  const readPlace = async () => {
    const branch = await runGit(root, ['symbolic-ref', '--quiet', 'HEAD'], { goodCodes: [1] })
    return branch + (await findCommit(root, 'HEAD'))
  }
  const before = await readPlace()
  try {
    await runGit(root, ['switch', '--quiet', ...args], { env: { GIT_EDITOR: 'true' } })
  } catch (error) {
    if ((await readPlace()) === before) throw error
    noteHook(error)
  }
}

/**
 * Adds a worktree. When `git worktree add` fails, git removes the folder itself. If the folder is still there, only a hook
 * failed.
 */
export async function addWorktreeFolder(cwd: string, path: string, args: readonly string[]): Promise<void> {
  await runGit(cwd, ['worktree', 'add', ...args]).catch((error: unknown) => {
    const isOther = /^fatal: .* already exists/m.test((error as GitError).output)
    if (isOther || !existsSync(join(path, '.git'))) throw error
    noteHook(error)
  })
}
