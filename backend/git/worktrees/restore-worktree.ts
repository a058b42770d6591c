import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { OWN_BRANCHES } from '@shared/project-envs.ts'
import { addWorktreeFolder } from '../check-out.ts'
import { currentBranch } from '../current-branch.ts'
import { findCommit, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { findEntry, forgetEntry } from './remove-worktree.ts'
import { hasArrived } from './unsaved-work.ts'
import { isFree, readPrefix, readWorktrees } from './worktrees.ts'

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
  const branch = OWN_BRANCHES + basename(path)
  return { path, branch: (await findCommit(cwd, `refs/heads/${branch}`)) && branch }
}

/**
 * Restores a worktree whose folder was deleted by hand, with everything that was committed there. Returns false when there was
 * none, or when its folder may only be out of reach, as on an unplugged disk.
 */
export async function restoreWorktree(lost: LostFolder): Promise<boolean> {
  const { cwd, folder } = lost
  // Another thread may have restored the worktree meanwhile.
  if (existsSync(folder)) return true
  const { branch, path } = await findLost(lost)
  if (!branch || existsSync(path) || !existsSync(dirname(path))) return false
  const { commonDir } = await requireRepository(cwd)
  const entry = findEntry(commonDir, path)
  if (entry && existsSync(join(entry, 'locked'))) return false
  if (entry) await forgetEntry(entry)
  await addWorktreeFolder(cwd, path, ['--', path, branch])
  return existsSync(folder)
}

/**
 * Tells if a thread can continue on the branch of its removed worktree. A merged branch is fast-forwarded to its target first.
 * Returns false if that isn't possible, or if the branch exists on a remote, because others may use it.
 */
export async function takeUpBranch({
  cwd,
  branch,
  target,
}: {
  cwd: string
  branch: string
  target: string | null
}): Promise<boolean> {
  const head = `refs/heads/${branch}`
  if (!(await findCommit(cwd, head))) return false
  const into = target ?? (await currentBranch(cwd))
  if (!into || !(await hasArrived(args => runGit(cwd, args), head, into))) return true
  const args = ['for-each-ref', '--format=%(objectname)%(upstream)', head, `refs/remotes/*/${branch}`]
  const [before = '', ...theirs] = (await runGit(cwd, args)).trim().split('\n')
  const after = await findCommit(cwd, `refs/heads/${into}`)
  if (theirs.length || before.includes('refs/') || !after || !(await isFree(cwd, branch))) return false
  // After a squash merge, the target lacks the branch's own commits. If work continued on them, they would be merged twice.
  if ((await runGit(cwd, ['merge-base', before, after], { goodCodes: [1] })).trim() !== before) return false
  await runGit(cwd, ['update-ref', '-m', `merge ${into}: Fast-forward`, head, after, before])
  return true
}
