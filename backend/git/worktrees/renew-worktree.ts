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

export interface ArrivedWorktree {
  cwd: string
  targetBranch: string
}
/**
 * Lets the next work in a worktree begin at the newest commit that has its earlier work, if that arrived by a squash or a rebase.
 * The worktree's own commits exist a second time then: another pull request would list them again, and a merge would bring them
 * into the history. Returns `isAway` if only a forge has that commit, so that it has to be fetched first.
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
  // A branch that a remote still has can't be pushed there from another start. So the next work gets a branch of its own.
  const isPublished = await runGit(root, ['for-each-ref', '--count=1', `refs/remotes/*/${branch}`])
  const next = isPublished ? await findFreeBranch(root, branch) : branch
  await switchTo(root, '--no-track', '--force-create', next, at)
  await noteOwnBranch(root)
  await noteStart(root, { commit: at, branch: at === local ? targetBranch : null })
  if (next !== branch) await runGit(root, ['branch', '-D', '--', branch])
  return done
}
