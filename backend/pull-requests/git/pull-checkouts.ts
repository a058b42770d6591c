import { basename } from 'node:path'
import { mkdir } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import type {
  PullRequestCheckout,
  PullRequestPush,
  PullRequestSyncMode,
  PullRequestSyncOutcome,
} from '@shared/pull-requests/checkouts.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import { addWorktreeFolder, switchTo } from '../../git/check-out.ts'
import { currentBranch, requireStill } from '../../git/current-branch.ts'
import { requireRoomFor } from '../../git/merge-room.ts'
import { FORK_NOTE } from '../../git/whose-commits.ts'
import { readOperation } from '../../git/operation.ts'
import { findCommit, requireCommit, requireRepository } from '../../git/repository.ts'
import { GitError } from '../../git/git-error.ts'
import { runGit } from '../../git/run-git.ts'
import { isSameAddress } from '../../git/remote-address.ts'
import { requireNoSettledMerge } from '../../git/settled-merges.ts'
import { beginOperation, takeBackBegun } from '../../git/undo-operation.ts'
import { readWorktrees } from '../../git/worktrees/read-worktrees.ts'
import { worktreeFolder } from '../../git/worktrees/worktree-folder.ts'
import { type GitLogin, runAtForge } from '../../git/remote-logins.ts'

const FILES = { env: { GIT_EDITOR: 'true' }, timeoutMs: 30 * 60_000 }

/** The branch of a pull request. Git can pull from it, and the person may be allowed to push to it. */
export interface PullBranch {
  number: number
  headRef: string
  headSha: string
  /** Name of a remote, or address of a fork. */
  remote: string
  /** Address of the same repository as `remote`. */
  address: string
  /** The ref to pull from. That is the branch itself, or the forge's own ref for the pull request if the person may not push. */
  mergeRef: string
  push: PullRequestPush
  /** Name of the repository from which the pull request came, if that is neither this one nor one of its remotes. */
  fork?: string
}

const config = async (root: string, key: string) =>
  (await runGit(root, ['config', '--get', key], { goodCodes: [1] })).trim()

/** Tells if a local branch was made for the pull request, by the remote branch that it follows. */
async function follows(root: string, branch: string | null, pull: PullBranch): Promise<boolean> {
  if (!branch) return false
  const [remote, merge] = await Promise.all([
    config(root, `branch.${branch}.remote`),
    config(root, `branch.${branch}.merge`),
  ])
  if (merge) return merge === pull.mergeRef && (remote === pull.remote || isSameAddress(remote, pull.address))
  return branch === pull.headRef && pull.push === 'upstream'
}

interface InPull {
  cwd: string
  pull: PullBranch
}

async function countApart(path: string, here: string, there: string): Promise<[number, number]> {
  const output = await runGit(path, ['rev-list', '--left-right', '--count', `${here}...${there}`])
  const [localAhead = 0, remoteAhead = 0] = output.trim().split(/\s+/).map(Number)
  return [localAhead, remoteAhead]
}
async function readDirt(path: string): Promise<{ dirty: boolean; trackedDirty: boolean }> {
  const entries = (await runGit(path, ['status', '--porcelain', '-z', '--untracked-files=normal']))
    .split('\0')
    .filter(Boolean)
  return { dirty: entries.length > 0, trackedDirty: entries.some(entry => !entry.startsWith('??')) }
}

export async function readPullCheckouts({ cwd, pull }: InPull): Promise<PullRequestCheckout[]> {
  const { root } = await requireRepository(cwd)
  const worktrees = (await readWorktrees(root)).filter(({ path, prunable }) => !prunable && existsSync(path))
  const checkouts = await Promise.all(
    worktrees.map(async ({ path, branch }, index): Promise<PullRequestCheckout | null> => {
      if (!(await follows(root, branch, pull))) return null
      const [[localAhead, remoteAhead], dirt] = await Promise.all([
        countApart(path, 'HEAD', pull.headSha),
        readDirt(path),
      ])
      const kind = index === 0 ? 'project' : 'environment'
      return { path, kind, branch, ...dirt, localAhead, remoteAhead, push: pull.push }
    }),
  )
  return checkouts.filter(checkout => checkout !== null)
}

/**
 * Updates what git knows about the branch on the remote. Otherwise, git would count the pull request's new commits as local ones
 * that have to be pushed.
 */
async function noteRemoteHead(root: string, pull: PullBranch): Promise<void> {
  const { headRef, headSha, mergeRef, remote } = pull
  const remotes = (await runGit(root, ['remote'])).split('\n')
  if (mergeRef !== `refs/heads/${headRef}` || !remotes.includes(remote)) return
  const known = `refs/remotes/${remote}/${headRef}`
  const [, missing] = (await findCommit(root, known)) ? await countApart(root, known, headSha) : [0, 1]
  if (missing) await runGit(root, ['update-ref', known, headSha])
}

/**
 * Writes down in git's configuration what the branch of a pull request follows, and where it is pushed. Without that, a push
 * would take it for a new branch, and publish somebody's unmerged commits in the original repository.
 */
async function tellPlaces(root: string, name: string, pull: PullBranch): Promise<void> {
  const { address, fork, mergeRef, number, push, remote } = pull
  // Git pushes to a remote by name only under the branch's own name. `findPushTarget` says what an address means.
  const hasOtherName = mergeRef.startsWith('refs/heads/') && mergeRef !== `refs/heads/${name}`
  const followed = hasOtherName ? address : remote
  await runGit(root, ['config', `branch.${name}.remote`, followed])
  await runGit(root, ['config', `branch.${name}.merge`, mergeRef])
  // The person is asked by this name before any of the branch's files run.
  if (fork)
    await runGit(root, ['config', `branch.${name}.${FORK_NOTE}`, `pull request #${number} from ${fork}`])
  const key = `branch.${name}.pushRemote`
  if (push !== 'blocked' && !(await config(root, key))) await runGit(root, ['config', key, followed])
}

async function prepareBranch(root: string, pull: PullBranch): Promise<string> {
  const sha = await requireCommit(root, pull.headSha)
  await noteRemoteHead(root, pull)
  const isValid = await runGit(root, ['check-ref-format', `refs/heads/${pull.headRef}`]).then(
    () => !pull.headRef.startsWith('-'),
    () => false,
  )
  // A local branch of the same name may have nothing to do with the pull request, for example "main" if it comes from a fork.
  // Then another name is used.
  const names = [...(isValid ? [pull.headRef] : []), `pull-${pull.number}`]
  for (let n = 2; ; n++) {
    for (const name of names) {
      if (!(await findCommit(root, `refs/heads/${name}`))) {
        await runGit(root, ['branch', '--no-track', '--', name, sha])
        await tellPlaces(root, name, pull)
        return name
      }
      if (await follows(root, name, pull)) {
        await tellPlaces(root, name, pull)
        return name
      }
    }
    names.splice(0, names.length, `pull-${pull.number}-${n}`)
  }
}

/** Runs a git command that moves a checkout to another commit. */
const move = async (path: string, sha: string, ...args: string[]) =>
  beginOperation(await requireRepository(path), args, sha, FILES)

/** Matches the reflog message of a branch that was set to a commit from elsewhere. */
const CAME_FROM_PULL =
  /^(branch: Created from (refs\/remotes\/\S+|[0-9a-f]{40,})|(merge [0-9a-f]{40,}|pull\b.*): Fast-forward|reset: moving to [0-9a-f]{40,})$/i
/** Tells if a branch still is as it came from the pull request, without any commit of the person's own. */
async function isAsItCame(root: string, branch: string): Promise<boolean> {
  const log = await runGit(root, ['log', '--walk-reflogs', '--format=%H %gs', `refs/heads/${branch}`, '--'])
  const entries = log.trim().split('\n')
  const [last] = entries[0]!.split(' ')
  // The person may have made this commit here, and have gone back to it by a reset.
  return entries.every(
    entry => !entry.startsWith(last!) || CAME_FROM_PULL.test(entry.slice(last!.length + 1)),
  )
}
/**
 * Brings a checkout to the pull request's last commit. Commits that the contributor has replaced since are given up. If that isn't
 * possible, says which commit is checked out and what stands in the way: the person would test and merge the old one.
 */
async function bringUpToDate(path: string, branch: string, { headSha, number }: PullBranch): Promise<void> {
  const repository = await requireRepository(path)
  const [localAhead, remoteAhead] = await countApart(path, 'HEAD', headSha)
  if (!remoteAhead) return
  const before = await requireCommit(path, 'HEAD')
  try {
    if (localAhead && !(await isAsItCame(path, branch)))
      throw new GitError(
        `it has ${pluralizeCount(localAhead, 'commit')} that the pull request doesn't have. Open the pull request to join both.`,
      )
    await requireRoomFor(repository, { before, tree: headSha, isAhead: true })
    // `--keep` spares uncommitted changes.
    const how = localAhead ? ['reset', '--quiet', '--keep'] : ['merge', '--quiet', '--ff-only']
    await move(path, headSha, ...how, headSha)
  } catch (error) {
    const [here, there] = [before, headSha].map(sha => sha.slice(0, 8))
    const { message, reason } = error as GitError
    throw new GitError(
      `${branch} is checked out at ${here}, not at the last commit of #${number} (${there}): ${message}`,
      reason,
    )
  }
}

export interface CheckOutPull extends InPull {
  /** The branch that was checked out when the person asked. If another is checked out by now, the request is refused. */
  from: string | null
}
export async function checkOutPull({
  cwd,
  pull,
  from,
}: CheckOutPull): Promise<{ branch: string; headSha: string }> {
  const { root } = await requireRepository(cwd)
  await requireStill(root, from, `pull request #${pull.number} was not checked out`)
  const branch = await prepareBranch(root, pull)
  if ((await currentBranch(root)) !== branch) await switchTo(root, branch)
  await bringUpToDate(root, branch, pull)
  return { branch, headSha: await requireCommit(root, 'HEAD') }
}

export async function addPullWorktree({
  cwd,
  pull,
  parent,
}: InPull & { parent: string }): Promise<{ path: string; branch: string }> {
  const { root } = await requireRepository(cwd)
  const branch = await prepareBranch(root, pull)
  const taken = (await readWorktrees(root)).find(worktree => worktree.branch === branch && !worktree.prunable)
  if (taken)
    throw new GitError(
      `Pull request #${pull.number} is checked out already, in ${basename(taken.path)}.`,
      'checkedOut',
    )
  const name = `pull-${pull.number}`
  let path = worktreeFolder(parent, name)
  for (let n = 2; existsSync(path); n++) path = worktreeFolder(parent, `${name}-${n}`)
  await mkdir(parent, { recursive: true })
  await addWorktreeFolder(root, path, ['--quiet', '--', path, branch])
  // The worktree's pane offers to update it, and tells what stands in the way then.
  await bringUpToDate(path, branch, pull).catch((error: unknown) =>
    console.error('[pull requests] a new worktree is behind:', error),
  )
  return { path, branch }
}

export interface SyncPullCheckout extends InPull {
  path: string
  mode: PullRequestSyncMode
  /** How many local commits the person agreed to lose. Undefined allows any number. */
  localAhead?: number
}
/** Reads the state of a checkout again, because the person or an agent may have worked there since. */
async function requireCheckout({ cwd, pull }: InPull, path: string): Promise<PullRequestCheckout> {
  const checkout = (await readPullCheckouts({ cwd, pull })).find(known => known.path === path)
  if (!checkout) throw new GitError(`Pull request #${pull.number} is no longer checked out in ${path}.`)
  const operation = await readOperation((await requireRepository(path)).gitDir, [])
  if (operation)
    throw new GitError(`A ${operation.kind} is under way in ${basename(path)}. Continue or abort it first.`)
  return checkout
}

export async function syncPullCheckout(
  request: SyncPullCheckout,
): Promise<{ outcome: PullRequestSyncOutcome; previousSha: string }> {
  const { pull, path, mode } = request
  const { dirty, trackedDirty, localAhead, remoteAhead } = await requireCheckout(request, path)
  const previousSha = await requireCommit(path, 'HEAD')
  const sha = await requireCommit(path, pull.headSha)
  await noteRemoteHead(path, pull)
  const tell = (outcome: PullRequestSyncOutcome) => ({ outcome, previousSha })
  if (!remoteAhead && (mode !== 'reset' || !localAhead)) return tell({ kind: 'upToDate' })
  // Untracked files don't prevent a fast-forward. If the pull request has a file of the same name, git refuses.
  if (mode === 'fastForward' ? trackedDirty : dirty) return tell({ kind: 'dirty' })
  switch (mode) {
    case 'fastForward':
      if (localAhead) return tell({ kind: 'notFastForward', localAhead, remoteAhead })
      await move(path, sha, 'merge', '--quiet', '--ff-only', sha)
      return tell({ kind: 'updated', commits: remoteAhead })
    case 'rebase':
      await requireNoSettledMerge(path, [sha], 'Merge in a terminal instead.')
      try {
        // There were no uncommitted changes a moment ago. If an agent has written something since, git refuses, because autostash
        // is off.
        await move(path, sha, 'rebase', '--quiet', '--no-autostash', sha)
      } catch (error) {
        await takeBackBegun(await requireRepository(path))
        if (/could not apply|CONFLICT/.test((error as GitError).output))
          throw new GitError(
            'Your commits conflict with those of the pull request. Nothing was changed: rebase in a terminal to settle the conflicts.',
          )
        throw error
      }
      return tell({ kind: 'updated', commits: remoteAhead })
    case 'reset':
      // Refuses if there are more local commits by now than the person agreed to lose.
      if (localAhead !== (request.localAhead ?? localAhead))
        return tell({ kind: 'notFastForward', localAhead, remoteAhead })
      // `--keep` refuses to overwrite what an agent has written since the check.
      await move(path, sha, 'reset', '--quiet', '--keep', sha)
      return tell({ kind: 'reset', discarded: localAhead })
  }
}

export interface ForcePushPull extends InPull {
  /** Name under which the push can be stopped. */
  place: string
  path: string
  expectedHeadSha: string
  /** How many local commits the person agreed to publish. Undefined allows any number. */
  localAhead?: number
  login: GitLogin | null
}
export async function forcePushPull(request: ForcePushPull): Promise<{ pushedSha: string }> {
  const { pull, path, expectedHeadSha, login } = request
  const { localAhead } = await requireCheckout(request, path)
  if (localAhead !== (request.localAhead ?? localAhead))
    throw new GitError(
      `The commits in ${basename(path)} are others by now, so nothing was pushed. Refresh, then decide again.`,
    )
  if (pull.push === 'blocked')
    throw new GitError(`You may not push to the branch of pull request #${pull.number}.`)
  if (!/^[0-9a-f]{40,64}$/.test(expectedHeadSha)) throw new GitError('This commit has no valid id.')
  const pushedSha = await requireCommit(path, 'HEAD')
  const branch = `refs/heads/${pull.headRef}`
  const lease = `--force-with-lease=${branch}:${expectedHeadSha}`
  try {
    await runAtForge(path, ['push', '--quiet', lease, '--', pull.remote, `${pushedSha}:${branch}`], login)
  } catch (error) {
    if (/stale info/.test((error as GitError).output))
      throw new GitError(
        'Somebody pushed to this pull request meanwhile, so nothing was overwritten. Refresh, then decide again.',
      )
    throw error
  }
  return { pushedSha }
}
