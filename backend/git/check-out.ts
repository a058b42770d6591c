import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { findCommit } from './repository.ts'
import { type GitError, runGit } from './run-git.ts'

/** The post-checkout hook runs last: when it fails, the checkout is done all the same. */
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

/** A failed `worktree add` removes its folder itself; where the folder is still there, only the hook failed. */
export async function addWorktreeFolder(cwd: string, path: string, args: readonly string[]): Promise<void> {
  await runGit(cwd, ['worktree', 'add', ...args]).catch((error: unknown) => {
    const isOther = /^fatal: .* already exists/m.test((error as GitError).output)
    if (isOther || !existsSync(join(path, '.git'))) throw error
    noteHook(error)
  })
}
