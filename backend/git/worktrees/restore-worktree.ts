import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { branchLabel, OWN_BRANCHES } from '@shared/project-envs.ts'
import { findBranchHolder, moveBranch } from '../branch-holders.ts'
import { addWorktreeFolder } from '../check-out.ts'
import { findCommit, requireCommit, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { findWorktreeLoss } from '../trust.ts'
import { findArrivedAt, hasArrived } from './arrival.ts'
import { listLeftCommits } from './submodule-work.ts'
import { findEntry, forgetEntry, hasMovedAlong } from './worktree-entry.ts'
import { worktreeFolder } from './worktree-folder.ts'
import { readWorktrees } from './read-worktrees.ts'
import { bringBranchHere, readPrefix } from './worktrees.ts'

interface LostFolder {
  cwd: string
  folder: string
  /** True if the worktree at this path was removed in Orvo. If git still lists one there, it is another, created later. */
  wasRemoved: boolean
}
/**
 * Finds the worktree that contained a folder, and its branch. If git has forgotten the worktree, its branch is recognised by the
 * name that Orvo gave it.
 */
async function findLost({
  cwd,
  folder,
  wasRemoved,
}: LostFolder): Promise<{ path: string; branch: string | null }> {
  const [[, ...linked], prefix] = await Promise.all([readWorktrees(cwd), readPrefix(cwd)])
  const listed = linked.find(({ path }) => isPathInside(folder, path))
  if (listed) return listed
  const path = prefix ? folder.slice(0, -prefix.length - 1) : folder
  if (wasRemoved) return { path, branch: null }
  const own = ['for-each-ref', '--format=%(refname:lstrip=2)', `refs/heads/${OWN_BRANCHES}`]
  const branches = (await runGit(cwd, own)).split('\n').filter(Boolean)
  const isOf = (name: string) =>
    // Earlier versions named the folder after the branch.
    name === basename(path) || worktreeFolder(dirname(path), name) === path
  return { path, branch: branches.find(branch => isOf(branchLabel(branch))) ?? null }
}

/**
 * Restores a worktree whose folder was deleted by hand, with everything that was committed there. If the worktree was moved together
 * with its repository, tells git its new place. Returns false when there was none, or when its folder may only be out of reach, as on
 * an unplugged disk.
 */
export async function restoreWorktree(lost: LostFolder): Promise<boolean> {
  const { cwd, folder } = lost
  // Another thread may have restored the worktree meanwhile.
  if (!findWorktreeLoss(folder)) return true
  const { branch, path } = await findLost(lost)
  const { commonDir, root } = await requireRepository(cwd)
  if (existsSync(path)) {
    // Git looks for the worktree and its repository where they were before both were moved.
    if (!hasMovedAlong(commonDir, path)) return false
    await runGit(cwd, ['worktree', 'repair', '--', path])
    return !findWorktreeLoss(folder)
  }
  if (!branch || !existsSync(dirname(path))) return false
  const entry = findEntry(commonDir, path)
  if (entry && existsSync(join(entry, 'locked'))) return false
  // Commits of submodules that are only in the entry would be deleted with it.
  if (entry && (await listLeftCommits(entry, root)).length) return false
  if (entry) await forgetEntry(entry)
  await addWorktreeFolder(cwd, path, ['--', path, branch])
  return existsSync(folder)
}

/** Record of a removed worktree, by which a thread or task can continue later. */
export interface FormerWork {
  /** Branch that was checked out in the worktree. */
  branch: string | null
  /** Last commit in the worktree. Older versions of Orvo didn't store it. */
  head?: string | undefined
  target: string | null
}
export interface WorkPlace {
  /** Local branch on which to continue. Null if a new branch has to be created. */
  branch: string | null
  /** Commit at which that new branch starts. */
  start: string | null
  /** True if the merge is only at a forge, so that the target branch has to be fetched first. */
  isAway: boolean
}
/**
 * Returns the last commit of a removed worktree's branch: here, at a remote, or from its pull request. `isKept` is false if no
 * branch contains it any more. Null if git has deleted the commit.
 */
async function findFormerTip(
  cwd: string,
  { branch, head = '' }: FormerWork,
): Promise<{ tip: string; isKept: boolean } | null> {
  const list = async (...args: string[]) =>
    (await runGit(cwd, ['for-each-ref', '--format=%(objectname)', ...args])).split('\n').filter(Boolean)
  const [own] = branch ? await list(`refs/heads/${branch}`) : []
  const [theirs] = own || !branch ? [] : await list(`refs/remotes/*/${branch}`)
  if (own || theirs) return { tip: own ?? theirs!, isKept: true }
  const known = await findCommit(cwd, head)
  if (!known) return null
  // The pull request may have newer commits than the worktree had, for example a reviewer's.
  const [ofPull] = await list(`--contains=${known}`, 'refs/orvo/pull')
  if (ofPull) return { tip: ofPull, isKept: true }
  return { tip: known, isKept: (await list('--count=1', `--contains=${known}`)).length > 0 }
}
/**
 * Finds the branch or commit at which a thread or task continues after its worktree was removed. Unmerged work continues on its own
 * branch, which may only be at a remote by now. After a merge, it continues at the newest commit of the target branch. Null if the
 * person has deleted the work.
 */
export async function findWorkPlace({
  cwd,
  ...work
}: FormerWork & { cwd: string }): Promise<WorkPlace | null> {
  const { branch, target } = work
  const found = await findFormerTip(cwd, work)
  if (!found) return null
  const { isKept, tip } = found
  const going = { branch: null, start: null, isAway: false }
  if (!(await hasArrived({ cwd, head: tip, target }))) {
    // No branch has the commits any more, because the person has deleted them with the worktree.
    if (!isKept) return null
    if (!branch) return { ...going, start: tip }
    const here = await bringBranchHere({ cwd, name: branch })
    if (!(await findCommit(cwd, `refs/heads/${here}`)))
      await runGit(cwd, ['branch', '--no-track', '--', here, tip])
    return { ...going, branch: here }
  }
  const start = await findArrivedAt({ cwd, head: tip, target })
  // If the fetch fails, the worktree's own last commit still contains the changes.
  if (!start) return { ...going, start: tip, isAway: true }
  return { ...going, ...((await moveAhead(cwd, branch, start)) ? { branch } : { start }) }
}
/**
 * Fast-forwards a merged branch to the commit that contains the merge. Returns false if that isn't possible, or if the branch also
 * exists at a remote, because others may use it.
 */
async function moveAhead(cwd: string, branch: string | null, after: string): Promise<boolean> {
  const head = `refs/heads/${branch}`
  const args = ['for-each-ref', '--format=%(objectname)%(upstream)', head, `refs/remotes/*/${branch}`]
  const [before = '', ...theirs] = (await runGit(cwd, args)).trim().split('\n')
  if (!branch || !before || theirs.length || before.includes('refs/')) return false
  if (await findBranchHolder(cwd, branch)) return false
  // After a squash merge, the target lacks the branch's own commits. If work continued on them, they would be merged twice.
  if ((await runGit(cwd, ['merge-base', before, after], { goodCodes: [1] })).trim() !== before) return false
  await moveBranch(cwd, branch, { from: before, to: after, note: 'merge: Fast-forward' })
  return true
}

/**
 * Finds the commits at which new work has to start, so that it contains the work of finished tasks. None if the project's folder
 * has all of it already. Several if no single commit contains all of it.
 */
export async function findStarts({
  cwd,
  works,
}: {
  cwd: string
  works: readonly FormerWork[]
}): Promise<{ starts: string[]; isAway: boolean }> {
  const here = await requireCommit(cwd, 'HEAD')
  const starts: string[] = []
  let isAway = false
  for (const work of works) {
    const found = await findFormerTip(cwd, work)
    if (!found) continue
    const of = { cwd, head: found.tip, target: work.target }
    const at = await findArrivedAt(of)
    const isMerged = at !== null || (await hasArrived(of))
    isAway ||= isMerged && !at
    if (found.isKept || isMerged) starts.push(at ?? found.tip)
  }
  const newest = await runGit(cwd, ['merge-base', '--independent', here, ...starts])
  return { starts: newest.split('\n').filter(commit => commit && commit !== here), isAway }
}
