import { findHeldBranches } from './operation.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { findCheckout } from './trust.ts'
import { readWorktrees } from './worktrees/read-worktrees.ts'

export interface BranchHolder {
  /** Folder of the checkout that holds the branch. */
  path: string
  /**
   * Unfinished operation that works on the branch. HEAD is detached meanwhile, so no checkout seems to have the branch, but the
   * operation sets or checks out the branch at its end. Null if the branch is simply checked out.
   */
  operation: 'rebase' | 'bisect' | null
}
/**
 * Finds the checkout that holds a branch: the branch is checked out there, or being rebased or bisected. Null if the branch can be
 * moved without changing files or disturbing anything.
 */
export async function findBranchHolder(cwd: string, branch: string): Promise<BranchHolder | null> {
  for (const { path, branch: checkedOut, prunable } of await readWorktrees(cwd)) {
    if (prunable) continue
    if (checkedOut === branch) return { path, operation: null }
    const checkout = findCheckout(path)
    const held = checkout && (await findHeldBranches(checkout.gitDir))
    if (held?.branches.includes(branch)) return { path, operation: held.operation }
  }
  return null
}

const UNDER_WAY = { rebase: 'being rebased', bisect: 'being bisected' }
const heldError = (branch: string, { operation, path }: BranchHolder): GitError =>
  operation
    ? new GitError(
        `${branch} is ${UNDER_WAY[operation]} in ${path}. Finish or abort the ${operation} there first.`,
        'unfinishedAtTarget',
      )
    : new GitError(`${branch} is checked out in ${path}.`, 'failedAtTarget')

/** Returns the checkout of a branch, or null if it has none. Throws while an operation holds the branch. */
export async function findBranchCheckout(cwd: string, branch: string): Promise<{ path: string } | null> {
  const holder = await findBranchHolder(cwd, branch)
  if (holder?.operation) throw heldError(branch, holder)
  return holder
}

/** Moves a branch to another commit. Throws if a checkout holds the branch, because its files would stay behind. */
export async function moveBranch(
  cwd: string,
  branch: string,
  { from, to, note }: { from: string; to: string; note: string },
): Promise<void> {
  const holder = await findBranchHolder(cwd, branch)
  if (holder) throw heldError(branch, holder)
  await runGit(cwd, ['update-ref', '-m', note, `refs/heads/${branch}`, to, from])
}
