import { toErrorMessage } from '@shared/errors.ts'
import { isOwnBranch } from '@shared/project-envs.ts'
import { switchTo } from '../check-out.ts'
import { currentBranch } from '../current-branch.ts'
import { findCommit, requireCommit, requireRepository } from '../repository.ts'
import { GitError, runGit } from '../run-git.ts'
import { noteStart, readStart } from './own-branch.ts'

export interface RenewWorktree {
  cwd: string
  targetBranch: string
  /** A commit to go to instead, because the target branch lacks work on which the new one builds. */
  commit?: string | undefined
}
/**
 * Brings a worktree without any work of its own to the newest commit of its target branch. It may have been created long before the
 * work begins, and would lack what was merged since.
 */
export async function renewWorktree({ cwd, targetBranch, commit }: RenewWorktree): Promise<null> {
  const repository = await requireRepository(cwd)
  const { root } = repository
  const [branch, head, target, start] = await Promise.all([
    currentBranch(root),
    requireCommit(root, 'HEAD'),
    commit ?? findCommit(root, `refs/heads/${targetBranch}`),
    readStart(repository),
  ])
  // A branch that the person has made is never moved, because they may rely on where it is.
  if (!branch || !isOwnBranch(branch) || !target || head === target) return null
  // Without commits of its own, the worktree is still at its start, or the target branch contains all of them.
  const hasOwn =
    head !== start?.commit && (await runGit(root, ['rev-list', '--max-count=1', head, `^${target}`])) !== ''
  // New files stay where they are. Planning leaves some, and the work would begin on an old state because of them.
  if (hasOwn || (await runGit(root, ['status', '--porcelain', '--untracked-files=no']))) return null
  await switchTo(root, '--no-track', '--force-create', branch, target).catch((error: unknown) => {
    throw new GitError(
      `The worktree ${root} can't be brought to the newest commit of ${targetBranch}: ${toErrorMessage(error)}`,
    )
  })
  await noteStart(root, { commit: target, branch: commit ? null : targetBranch })
  return null
}
