import type { GitStash } from '@shared/contract/git.ts'
import { listStashes } from './refs.ts'
import { requireRepository } from './repository.ts'
import { GitError, runGit } from './run-git.ts'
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
  const { root } = await requireRepository(cwd)
  const { entries } = await readGitStatus({ root }, 'normal')
  if (!entries.some(({ unstagedKind }) => includeUntracked || unstagedKind !== 'untracked'))
    throw new GitError('There are no changes to stash.')
  const options = [
    ...(includeUntracked ? ['--include-untracked'] : []),
    ...(message ? [`--message=${message}`] : []),
  ]
  await runGit(root, ['stash', 'push', '--quiet', ...options])
  return await listStashes({ cwd })
}

/** A stash is known by its commit; its place in the list may have changed since the person saw it. */
async function changeStash(cwd: string, stashId: string, change: 'apply' | 'pop' | 'drop'): Stashes {
  const { root } = await requireRepository(cwd)
  const place = (await listStashes({ cwd })).findIndex(({ id }) => id === stashId)
  if (place < 0) throw new GitError('This stash is gone.')
  // What was staged is staged again, unless that no longer fits.
  const stash = `stash@{${place}}`
  if (change === 'drop') await runGit(root, ['stash', 'drop', '--quiet', stash])
  else
    await runGit(root, ['stash', change, '--quiet', '--index', stash])
      .catch((error: GitError) => {
        if (!error.output.includes('without --index')) throw error
        return runGit(root, ['stash', change, '--quiet', stash])
      })
      .catch((error: GitError) => {
        if (!error.output.includes('CONFLICT')) throw error
        throw new GitError('It conflicts with later changes. Resolve the conflicts; the stash is kept.')
      })
  return await listStashes({ cwd })
}
interface OneStash extends InFolder {
  stashId: string
}
export const applyStash = ({ cwd, stashId }: OneStash) => changeStash(cwd, stashId, 'apply')
export const popStash = ({ cwd, stashId }: OneStash) => changeStash(cwd, stashId, 'pop')
export const dropStash = ({ cwd, stashId }: OneStash) => changeStash(cwd, stashId, 'drop')
