import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { isOwnBranch } from '@shared/project-envs.ts'
import { findObstacle, takeAway } from '../../folders/remove-folder.ts'
import { requireCommit, requireRepository } from '../repository.ts'
import { GitError } from '../git-error.ts'
import { runGit } from '../run-git.ts'
import {
  describeUnsavedWork,
  type WorktreeFiles,
  findUnsavedWork,
  readUnsavedWork,
  requireMissing,
  type UnsavedWork,
  type WorktreePlace,
} from './unsaved-work.ts'
import { findEntry, forgetEntry } from './worktree-entry.ts'
import { findWorktree } from './worktrees.ts'

/** The reflog of this ref names commits of removed worktrees. Git drops them from there after the usual time. */
const LEFT = 'refs/orvo/left'
/**
 * Keeps those commits of a worktree findable that only its reflog has, for example after a reset. The reflog is deleted with the
 * worktree, and git would delete the commits soon after.
 */
async function nameTakenBack(cwd: string, entry: string, branch: string | null): Promise<void> {
  const own = `worktrees/${basename(entry)}/HEAD`
  try {
    const known = await runGit(cwd, ['log', '--walk-reflogs', '--format=%H', own, '--'])
    const commits = [...new Set(known.split('\n').filter(Boolean))]
    if (!commits.length) return
    const goesToo = branch && isOwnBranch(branch) ? [`--exclude=${branch}`] : []
    const others = [...goesToo, '--branches', '--remotes', '--tags']
    const lost = new Set((await runGit(cwd, ['rev-list', ...commits, '--not', ...others])).split('\n'))
    const left = commits.filter(commit => lost.has(commit))
    if (!left.length) return
    const tips = (await runGit(cwd, ['merge-base', '--independent', ...left])).split('\n').filter(Boolean)
    const head = await requireCommit(cwd, 'HEAD')
    // The ref itself stays at a commit of the project, so that a push of all refs publishes nothing that was taken back.
    for (const commit of [...tips, head])
      await runGit(cwd, ['update-ref', '--create-reflog', '-m', `left by ${basename(entry)}`, LEFT, commit])
  } catch (error) {
    console.error('[git] commits of a removed worktree may be lost:', error)
  }
}

const describe = (work: UnsavedWork): string | null => {
  const held = describeUnsavedWork(work)
  if (held.length) return `it holds ${held.join(' and ')}`
  return work.program && `${work.program} works in it`
}

export interface RemoveWorktree extends WorktreePlace {
  /** Keep the worktree if anything would be lost with it. Set when the person wasn't asked. */
  onlyIfSaved: boolean
}
export interface RemovedWorktree {
  /** Why the worktree was kept. Null when it was removed. */
  kept: string | null
  /** The worktree's folder under its new name. It is renamed first and deleted later, which may take long. */
  rest: string | null
  /** Branch that was checked out in the worktree. It was deleted as well if Orvo had created it. */
  branch?: string | null
  /** The last commit in the worktree. */
  head?: string
}

/** Removes a worktree, and also its branch if Orvo created that. Every removal of a worktree uses this function. */
export async function removeWorktree(request: RemoveWorktree): Promise<RemovedWorktree> {
  const { cwd, path, onlyIfSaved, targetBranch } = request
  const { root: projectRoot, commonDir } = await requireRepository(cwd)
  const { branch, head, prunable } = await findWorktree(cwd, path)
  if (path === projectRoot) throw new GitError("This is the project's own folder.")
  if (isPathInside(commonDir, path) || isPathInside(projectRoot, path))
    throw new GitError('The project itself lies in this worktree. Move one of them first.')
  const entry = findEntry(commonDir, path)
  if (entry && existsSync(join(entry, 'locked'))) {
    const why = readFileSync(join(entry, 'locked'), 'utf8').trim()
    throw new GitError(`The worktree is locked${why ? `: ${why}` : ''}. Unlock it with: git worktree unlock`)
  }
  let rest: string | null = null
  if (prunable) {
    requireMissing(path)
    const kept = onlyIfSaved ? describe(await findUnsavedWork(request)) : null
    if (kept) return { kept, rest }
  } else {
    const { gitDir } = await requireRepository(path)
    const checkout: WorktreeFiles = { place: path, gitDir, branch, projectRoot, targetBranch }
    const findLoss = async (place: string) =>
      onlyIfSaved ? describe(await readUnsavedWork({ ...checkout, place })) : null
    const obstacle = findObstacle(path)
    if (obstacle && !onlyIfSaved) throw new GitError(obstacle)
    const kept = obstacle ?? (await findLoss(path))
    if (kept) return { kept, rest }
    const taken = await takeAway(path, findLoss)
    if ('reason' in taken) return { kept: taken.reason, rest }
    rest = taken.gone
  }
  if (entry) {
    if (onlyIfSaved) await nameTakenBack(cwd, entry, branch)
    await forgetEntry(entry)
  }
  // The worktree's folder is gone already, so a failure to delete the branch is only logged.
  const removed = { kept: null, rest, branch, head }
  if (!branch || !isOwnBranch(branch)) return removed
  await runGit(cwd, ['branch', '-D', '--', branch]).catch(error =>
    console.error('[git] the branch of a removed worktree stays:', error),
  )
  return removed
}
