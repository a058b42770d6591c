import { existsSync, readdirSync, readFileSync, rmdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { findObstacle, takeAway } from '../../disk-space/take-away.ts'
import { requireRepository } from '../repository.ts'
import { GitError, runGit } from '../run-git.ts'
import {
  describeUnsavedWork,
  type Checkout,
  findUnsavedWork,
  readUnsavedWork,
  type UnsavedWork,
  type WorktreePlace,
} from './unsaved-work.ts'
import { findWorktree, OWN_BRANCHES } from './worktrees.ts'

/** Where the repository keeps what it knows of a worktree; null when it has forgotten it. */
export function findEntry(commonDir: string, path: string): string | null {
  const entries = join(commonDir, 'worktrees')
  if (!existsSync(entries)) return null
  const leadsTo = (entry: string) => {
    const file = join(entry, 'gitdir')
    return existsSync(file) && resolve(entry, readFileSync(file, 'utf8').trim()) === join(path, '.git')
  }
  return (
    readdirSync(entries)
      .map(name => join(entries, name))
      .find(leadsTo) ?? null
  )
}
/** Git's own ways to forget a worktree look at its folder, or forget those on unplugged disks as well. */
export async function forgetEntry(entry: string): Promise<void> {
  await rm(entry, { recursive: true, force: true })
  try {
    rmdirSync(dirname(entry))
  } catch {
    // There are others.
  }
}

const describe = (work: UnsavedWork): string | null => {
  const held = describeUnsavedWork(work)
  if (held.length) return `it holds ${held.join(' and ')}`
  return work.program && `${work.program} works in it`
}

export interface RemoveWorktree extends WorktreePlace {
  /** Nobody was asked: it goes only if nothing is lost with it. */
  onlyIfSaved: boolean
}
export interface RemovedWorktree {
  /** Why it is still there. */
  kept: string | null
  /** Its folder under another name, which is still to be deleted. */
  rest: string | null
  /** The branch that it had checked out and that stays. */
  branch?: string | null
}

/** The one way in which a worktree goes, and its branch when that is ours. */
export async function removeWorktree(request: RemoveWorktree): Promise<RemovedWorktree> {
  const { cwd, path, onlyIfSaved, targetBranch } = request
  const { root: projectRoot, commonDir } = await requireRepository(cwd)
  const { branch, prunable } = await findWorktree(cwd, path)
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
    const kept = onlyIfSaved ? describe(await findUnsavedWork(request)) : null
    if (kept) return { kept, rest }
  } else {
    const { gitDir } = await requireRepository(path)
    const checkout: Checkout = { place: path, gitDir, branch, projectRoot, targetBranch }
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
  if (entry) await forgetEntry(entry)
  // The folder is gone by now, whatever becomes of its branch.
  if (!branch?.startsWith(OWN_BRANCHES)) return { kept: null, rest, branch }
  await runGit(cwd, ['branch', '-D', '--', branch]).catch(error =>
    console.error('[git] the branch of a removed worktree stays:', error),
  )
  return { kept: null, rest }
}
