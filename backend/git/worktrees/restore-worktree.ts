import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { addWorktreeFolder } from '../check-out.ts'
import { findCommit, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { findEntry, forgetEntry } from './remove-worktree.ts'
import { hasArrived } from './unsaved-work.ts'
import { currentBranch, isFree, OWN_BRANCHES, readPrefix, readWorktrees } from './worktrees.ts'

interface LostFolder {
  cwd: string
  folder: string
  /** A worktree there was removed for good. What git still knows was made in its place since. */
  wasRemoved: boolean
}
/** Which worktree a folder lay in; git itself may have forgotten it, but not the branch that we made for it. */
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
 * Checks out anew a worktree whose folder somebody deleted by hand, with all that was committed there. False where there
 * is none, or where it may only be out of reach, as on a disk that isn't plugged in.
 */
export async function restoreWorktree(lost: LostFolder): Promise<boolean> {
  const { cwd, folder } = lost
  // Another thread may have brought it back just now.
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
 * Whether to go on on the branch that a worktree left. Once it was merged, it is first moved on to what it was merged into, unless
 * that would add anything to a branch that others know, such as a release.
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
  // After a squash it would be merged twice.
  if ((await runGit(cwd, ['merge-base', before, after], { goodCodes: [1] })).trim() !== before) return false
  await runGit(cwd, ['update-ref', '-m', `merge ${into}: Fast-forward`, head, after, before])
  return true
}
