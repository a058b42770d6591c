import type { GitReset } from '@shared/contract/git.ts'
import { requireLast } from './changes.ts'
import { requireStill } from './current-branch.ts'
import { giveBack } from './give-back.ts'
import { requireNothingBegun } from './operation.ts'
import { requireNothingOverwritten } from './overwrites.ts'
import { stashChanges } from './write-stashes.ts'
import { findCommit, requireCommit, requireRepository, writeTree } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { popStash } from './stashes.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

interface InCheckout {
  cwd: string
  branch?: string | null
}
export interface ResetBranch extends InCheckout {
  sha: string
  mode: GitReset['mode']
  stashFirst: boolean
  /** The branch's last commit when the person asked. With newer commits, the reset is refused. */
  head?: string | null
}
export async function resetBranch(request: ResetBranch): Promise<GitReset> {
  const { branch, cwd, mode, sha, stashFirst } = request
  const repository = await requireRepository(cwd)
  const { gitDir, root } = repository
  await requireStill(root, branch, 'nothing was reset')
  await requireLast(root, request.head)
  const commit = await requireCommit(root, sha)
  if (!['soft', 'mixed', 'hard'].includes(mode)) throw new GitError(`There is no reset “${mode}”.`)
  // A mixed reset would end an unfinished merge, and its other parent would be missing in the next commit.
  if (mode !== 'hard') await requireNothingBegun(gitDir)
  const head = await findCommit(root, 'HEAD')
  const stagedSha = mode === 'mixed' ? await writeTree(root) : null
  const isStashed = stashFirst && (await readGitStatus({ root }, 'normal')).entries.length > 0
  if (isStashed && mode === 'hard') await requireNothingOverwritten(repository, commit, { onlyIgnored: true })
  const stashId = isStashed
    ? await stashChanges(repository, `Before the reset to ${commit.slice(0, 8)}`, true)
    : null
  // The changes are in the stash by now. `--keep` spares those that were made since, while `--hard` would delete them.
  const how = isStashed && mode === 'hard' ? 'keep' : mode
  const reset = async () => {
    if (mode === 'hard') await requireNothingOverwritten(repository, commit)
    await runGit(root, ['reset', '--quiet', `--${how}`, commit])
  }
  await reset().catch(async (error: GitError) => {
    if (!isStashed) throw error
    const { message, reason } = await giveBack(repository, error, commit).catch((left: GitError) => left)
    throw new GitError(`Your changes are in the latest stash, but the reset failed: ${message}`, reason)
  })
  return { mode, from: head ?? commit, to: commit, stagedSha, stashId }
}

/** Moves the branch back to where it was before a reset, unless commits were made or changes staged since. */
export async function undoReset({ branch, cwd, reset }: InCheckout & { reset: GitReset }): Promise<null> {
  const repository = await requireRepository(cwd)
  const { gitDir, root } = repository
  const { mode, stagedSha, stashId, to } = reset
  await requireStill(root, branch, 'nothing was changed')
  await requireLast(root, to)
  await requireNothingBegun(gitDir)
  const from = await requireCommit(root, reset.from)
  if (mode === 'hard') {
    await requireNothingOverwritten(repository, from)
    await runGit(root, ['reset', '--quiet', '--keep', from])
    if (stashId) await popStash({ cwd, stashId })
    return null
  }
  if (stagedSha && (await runGit(root, ['diff', '--cached', '--name-only', to])))
    throw new GitError('Changes were staged since the reset. Unstage them, then try again.')
  await runGit(root, ['reset', '--quiet', '--soft', from])
  if (!stagedSha) return null
  const tree = await runGit(root, ['rev-parse', '--verify', '--end-of-options', `${stagedSha}^{tree}`])
  // `-i` leaves the files on the disk alone.
  await runGit(root, ['read-tree', '-i', '-m', tree.trim()])
  return null
}
