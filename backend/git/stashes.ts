import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pluralizeCount } from '@shared/count-text.ts'
import type { GitStash } from '@shared/contract/git.ts'
import { requireRoomFor, tryChange } from './merge-room.ts'
import { requireNothingBegun } from './operation.ts'
import { requireNothingOverwritten } from './overwrites.ts'
import { withOwnIndex } from './own-index.ts'
import { stashChanges } from './write-stashes.ts'
import { listStashes } from './refs.ts'
import { type Repository, requireRepository, writeTree } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit, WAS_WRITING } from './run-git.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

interface InFolder {
  cwd: string
}
type Stashes = Promise<GitStash[]>

export interface CreateStash extends InFolder {
  message: string | null
  includeUntracked: boolean
}
export async function createStash({ cwd, message, includeUntracked }: CreateStash): Stashes {
  const repository = await requireRepository(cwd)
  await requireNothingBegun(repository.gitDir)
  const { entries } = await readGitStatus(repository, 'normal')
  if (!entries.some(({ unstagedKind }) => includeUntracked || unstagedKind !== 'untracked'))
    throw new GitError(
      entries.length
        ? 'Only new files are there, which git leaves out. Include untracked files to stash them.'
        : 'There are no changes to stash.',
    )
  if (!(await stashChanges(repository, message, includeUntracked)))
    throw new GitError(
      'Nothing was stashed. What has changed in a submodule, or another repository in here, is stashed there.',
    )
  return await listStashes({ cwd })
}

/**
 * Refuses to apply a stash if one of its new files exists already. Git would restore only the other files, and every later try
 * would fail.
 */
async function requireRoomForNewFiles(root: string, stash: string): Promise<void> {
  const args = ['ls-tree', '-r', '-z', '--name-only', '--full-tree', `${stash}^3`]
  const files = (await runGit(root, args, { goodCodes: [128] })).split('\0').filter(Boolean)
  const there = files.filter(path => existsSync(join(root, path)))
  if (!there.length) return
  const more = there.length > 1 ? ` and ${pluralizeCount(there.length - 1, 'other file')}` : ''
  throw new GitError(
    `${there[0]}${more} would be overwritten. Move or delete what is there first; the stash is kept.`,
    there.length > 1 ? 'manyNewFiles' : 'newFiles',
  )
}

/** Refuses to apply a stash to changed files. Git refuses that too, but leaves the stash's new files behind. */
async function requireRoomForChanges(repository: Repository, stash: string): Promise<void> {
  const { gitDir, root } = repository
  const merged = await withOwnIndex(gitDir, async env => {
    const before = await writeTree(root, env)
    return { before, tree: (await tryChange(root, `${stash}^1`, stash, before)).tree, isAhead: true }
  }).catch(() => null)
  // Without an answer, there are open conflicts or git is older than 2.38.
  if (merged) await requireRoomFor(repository, merged)
}

/**
 * Finds the position of a stash by its commit. All worktrees share the list, so any command in another one may change the positions.
 */
async function findPlace(cwd: string, stash: string): Promise<string | null> {
  const place = (await listStashes({ cwd })).findIndex(({ id }) => id === stash)
  return place < 0 ? null : `stash@{${place}}`
}
async function changeStash(cwd: string, stash: string, change: 'apply' | 'pop' | 'drop'): Stashes {
  const repository = await requireRepository(cwd)
  const { root } = repository
  if (!(await findPlace(cwd, stash))) throw new GitError('This stash is gone.')
  if (change !== 'drop') {
    await requireRoomForNewFiles(root, stash)
    await requireRoomForChanges(repository, stash)
    await requireNothingOverwritten(repository, stash, { from: `${stash}^1` })
    // `--index` also restores which changes were staged. If that conflicts with later changes, it is left out.
    await runGit(root, ['stash', 'apply', '--quiet', '--index', stash])
      .catch((error: GitError) => {
        if (!error.output.includes('without --index')) throw error
        return runGit(root, ['stash', 'apply', '--quiet', stash])
      })
      .catch((error: GitError) => {
        if (WAS_WRITING.test(error.output))
          throw new GitError(
            `The stash is kept, but some of it may be here already. Discard that before you try again: ${error.message}`,
          )
        if (!error.output.includes('CONFLICT')) throw error
        throw new GitError(
          'It conflicts with later changes. Resolve the conflicts; the stash is kept until you drop it.',
          'unresolved',
        )
      })
  }
  const place = change === 'apply' ? null : await findPlace(cwd, stash)
  if (place) await runGit(root, ['stash', 'drop', '--quiet', place])
  return await listStashes({ cwd })
}
interface OneStash extends InFolder {
  stashId: string
}
export const applyStash = ({ cwd, stashId }: OneStash) => changeStash(cwd, stashId, 'apply')
export const popStash = ({ cwd, stashId }: OneStash) => changeStash(cwd, stashId, 'pop')
export const dropStash = ({ cwd, stashId }: OneStash) => changeStash(cwd, stashId, 'drop')
