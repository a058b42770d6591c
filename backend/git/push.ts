import { quoteShellWord } from '@shared/terminals/blocks/prompt-submission.ts'
import { currentBranch } from './current-branch.ts'
import { findMainRemote, NETWORK } from './remote-names.ts'
import { findCommit, requireRepository } from './repository.ts'
import { GitError, runGit } from './run-git.ts'
import { droppedError, findDropped, findTakenBack, takenBackError } from './taken-back.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

export async function push(root: string, bringsBack?: boolean): Promise<void> {
  const { branch, upstream } = await readGitStatus({ root }, 'normal')
  if (!branch) throw new GitError('No branch is checked out, so there is nothing to push.')
  if (!upstream) return await publish(root, branch, bringsBack)
  await runPush(root, branch, { bringsBack }).catch(async (error: unknown) => {
    // The upstream branch has another name, because the branch was renamed here or created from a remote branch. It is pushed
    // under its own name.
    if (!/upstream branch of your current branch does not match/.test((error as GitError).output ?? ''))
      throw error
    await publish(root, branch, bringsBack)
  })
}
/** Pushes a branch to `remote`. Without `remote`, git's settings decide where it goes. */
async function runPush(
  root: string,
  branch: string,
  { remote, isNew, bringsBack }: { remote?: string; isNew?: boolean; bringsBack?: boolean },
): Promise<void> {
  if (!bringsBack && (await findDropped(root, branch, { remote })).length) {
    // The error below tells the person to pull, and pulling needs an upstream.
    const theirs = `refs/remotes/${remote}/${branch}`
    if (isNew) await runGit(root, ['branch', `--set-upstream-to=${theirs}`, branch]).catch(() => {})
    throw droppedError((await currentBranch(root)) === branch ? null : branch)
  }
  const ref = `refs/heads/${branch}`
  const to = remote ? [...(isNew ? ['--set-upstream'] : []), remote, `${ref}:${ref}`] : []
  await runGit(root, ['push', '--quiet', ...to], NETWORK).catch(async (error: unknown) => {
    const output = (error as GitError).output ?? ''
    if (!/non-fast-forward|fetch first/.test(output)) throw error
    const isHere = (await currentBranch(root)) === branch
    // Commits may have been taken back here (amended or undone) after they were pushed. Looked for only when git says
    // "non-fast-forward", because it does so only about commits that were fetched already.
    const known = output.includes('non-fast-forward')
    const takenBack = known ? await findTakenBack(root, branch, { remote }).catch(() => null) : null
    if (takenBack) {
      const there = remote ?? (await findRemoteOf(root, branch)) ?? (await findMainRemote(root))
      // The branch's name is part of a command that the person may copy. It is quoted for the shell, because somebody else may
      // have chosen it.
      const which = isHere && !remote ? '' : ` ${[there, branch].map(quoteShellWord).join(' ')}`
      throw takenBackError(takenBack, which)
    }
    throw new GitError(
      isHere
        ? 'The remote has commits that this branch does not have. Pull first, then push again.'
        : `The remote has commits that ${branch} does not have. Check it out and pull, then push again.`,
      isHere ? 'pullFirst' : undefined,
    )
  })
}
/** Returns the remote that has this branch under the same name already. Null when there is none. */
async function findRemoteOf(root: string, branch: string): Promise<string | null> {
  const ref = `refs/heads/${branch}`
  const fields = ['upstream', 'upstream:remoteref', 'push:remotename'].map(field => `%(${field})`)
  const [upstream = '', theirs, remote] = (
    await runGit(root, ['for-each-ref', `--format=${fields.join('%00')}`, ref])
  )
    .trim()
    .split('\0')
  return theirs === ref && remote && (await findCommit(root, upstream)) ? remote : null
}
export async function publish(root: string, branch: string, bringsBack?: boolean): Promise<void> {
  const ref = `refs/heads/${branch}`
  const known = await findRemoteOf(root, branch)
  // Only a new branch gets an upstream. After a push to a fork, pulls still have to come from the original repository.
  await runPush(root, branch, { remote: known ?? (await findMainRemote(root)), isNew: !known, bringsBack })
  if (await findCommit(root, ref)) return
  // The branch was renamed or deleted here during the push. Removes the upstream that git recorded for the old name.
  await runGit(root, ['config', '--remove-section', `branch.${branch}`]).catch(() => {})
  throw new GitError(
    `The remote has ${branch} now, but here it was renamed or deleted meanwhile. Delete it there if it isn't wanted.`,
  )
}

export async function pushWorktree({
  cwd,
  bringsBack,
}: {
  cwd: string
  bringsBack?: boolean
}): Promise<null> {
  await push((await requireRepository(cwd)).root, bringsBack)
  return null
}
