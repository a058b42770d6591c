import { toErrorMessage } from '@shared/errors.ts'
import { isOwnBranch } from '@shared/project-envs.ts'
import { findFreeBranch } from '../branch-names.ts'
import { switchTo } from '../check-out.ts'
import { currentBranch } from '../current-branch.ts'
import { findCommit, requireCommit, requireRepository } from '../repository.ts'
import { GitError, runGit } from '../run-git.ts'
import { findArrivedAt, hasArrived } from './arrival.ts'
import { noteOwnBranch, noteStart, readStart } from './own-branch.ts'

export interface RenewWorktree {
  cwd: string
  targetBranch: string
  /** Commit to check out in place of the target branch, if that branch lacks commits on which the new work builds. */
  commit?: string | undefined
}
/**
 * Brings a worktree without commits of its own to the newest commit of its target branch. The worktree may have been created long
 * before an agent begins there, and would lack later merges.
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
  // New files don't prevent the update, and stay. An agent that only planned may have left some, and the work would then begin at
  // an old commit.
  if (hasOwn || (await runGit(root, ['status', '--porcelain', '--untracked-files=no']))) return null
  await switchTo(root, '--no-track', '--force-create', branch, target).catch((error: unknown) => {
    throw new GitError(
      `The worktree ${root} can't be brought to the newest commit of ${targetBranch}: ${toErrorMessage(error)}`,
    )
  })
  await noteStart(root, { commit: target, branch: commit ? null : targetBranch })
  return null
}

export interface ArrivedWorktree {
  cwd: string
  targetBranch: string
}
/**
 * Moves a worktree's branch to the newest commit that contains its merged changes, after a squash or a rebase. The worktree's own
 * commits are duplicates then: the next pull request would list them again, and a merge would add them to the history. `isAway` is
 * true if only a forge has the merge, so that it has to be fetched first.
 */
export async function leaveArrivedCommits({
  cwd,
  targetBranch,
}: ArrivedWorktree): Promise<{ isAway: boolean }> {
  const { root } = await requireRepository(cwd)
  const [branch, head] = [await currentBranch(root), await requireCommit(root, 'HEAD')]
  const done = { isAway: false }
  const isInTarget = async (commit: string) =>
    !(await runGit(root, ['rev-list', '--max-count=1', head, `^${commit}`]))
  const local = await findCommit(root, `refs/heads/${targetBranch}`)
  if (!branch || !isOwnBranch(branch) || (local && (await isInTarget(local)))) return done
  const work = { cwd: root, head, target: targetBranch }
  const at = await findArrivedAt(work)
  if (!at) return { isAway: await hasArrived(work) }
  if ((await isInTarget(at)) || (await runGit(root, ['status', '--porcelain', '--untracked-files=no'])))
    return done
  // A remote that still has this branch would refuse a push with another history. So the next commits get a new branch.
  const isPublished = await runGit(root, ['for-each-ref', '--count=1', `refs/remotes/*/${branch}`])
  const next = isPublished ? await findFreeBranch(root, branch) : branch
  await switchTo(root, '--no-track', '--force-create', next, at)
  await noteOwnBranch(root)
  await noteStart(root, { commit: at, branch: at === local ? targetBranch : null })
  if (next !== branch) await runGit(root, ['branch', '-D', '--', branch])
  return done
}
