import { basename, join } from 'node:path'
import { mkdir } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import type {
  PullRequestCheckout,
  PullRequestPush,
  PullRequestSyncMode,
  PullRequestSyncOutcome,
} from '@shared/pull-requests/checkouts.ts'
import { addWorktreeFolder, switchTo } from '../../git/check-out.ts'
import { readOperation } from '../../git/operation.ts'
import { findCommit, requireCommit, requireRepository } from '../../git/repository.ts'
import { GitError, runGit } from '../../git/run-git.ts'
import { requireNoSettledMerge } from '../../git/settled-merges.ts'
import { takeBackBegun } from '../../git/undo-operation.ts'
import { currentBranch, readWorktrees, requireStill } from '../../git/worktrees/worktrees.ts'
import { type GitLogin, runAtForge } from './network.ts'
import { pullRefHere } from './pull-heads.ts'

const FILES = { env: { GIT_EDITOR: 'true' }, timeoutMs: 30 * 60_000 }

/** The branch of a pull request, as git can pull from it and, where the person may, push to it. */
export interface PullBranch {
  number: number
  headRef: string
  headSha: string
  /** A remote's name, or the address of the fork. */
  remote: string
  /** What is followed there: the branch, or where one may not push the forge's own ref. */
  mergeRef: string
  push: PullRequestPush
}

const config = async (root: string, key: string) =>
  (await runGit(root, ['config', '--get', key], { goodCodes: [1] })).trim()

/** Whether a branch here is that of the pull request. */
async function follows(root: string, branch: string | null, pull: PullBranch): Promise<boolean> {
  if (!branch) return false
  const [remote, merge] = await Promise.all([
    config(root, `branch.${branch}.remote`),
    config(root, `branch.${branch}.merge`),
  ])
  if (merge) return merge === pull.mergeRef && remote === pull.remote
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

/** The worktrees whose pull request has commits that they lack, as far as they were fetched. */
export async function findWorktreesBehind({
  worktrees,
}: {
  worktrees: { path: string; number: number }[]
}): Promise<string[]> {
  const behind = await Promise.all(
    worktrees.map(async ({ path, number }) => {
      const lacking = ['rev-list', '--count', '--max-count=1', `HEAD..${pullRefHere(number)}`]
      const count = await runGit(path, lacking, { goodCodes: [128] }).catch(() => '')
      return Number(count) > 0 ? path : []
    }),
  )
  return behind.flat()
}

/** Everywhere that the pull request is checked out. */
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

/** Git takes what its own copy of the remote lacks for the person's, to be pushed. */
async function noteRemoteHead(root: string, pull: PullBranch): Promise<void> {
  const { headRef, headSha, mergeRef, remote } = pull
  const remotes = (await runGit(root, ['remote'])).split('\n')
  if (mergeRef !== `refs/heads/${headRef}` || !remotes.includes(remote)) return
  const known = `refs/remotes/${remote}/${headRef}`
  const [, missing] = (await findCommit(root, known)) ? await countApart(root, known, headSha) : [0, 1]
  if (missing) await runGit(root, ['update-ref', known, headSha])
}

/** A branch here that follows the pull request: one that does already, or a new one. */
async function prepareBranch(root: string, pull: PullBranch): Promise<string> {
  const sha = await requireCommit(root, pull.headSha)
  await noteRemoteHead(root, pull)
  const isValid = await runGit(root, ['check-ref-format', `refs/heads/${pull.headRef}`]).then(
    () => !pull.headRef.startsWith('-'),
    () => false,
  )
  // Of another's branch only the name is taken over: "main" of a fork isn't ours.
  const names = [...(isValid ? [pull.headRef] : []), `pull-${pull.number}`]
  for (let n = 2; ; n++) {
    for (const name of names) {
      if (!(await findCommit(root, `refs/heads/${name}`))) {
        await runGit(root, ['branch', '--no-track', '--', name, sha])
        await runGit(root, ['config', `branch.${name}.remote`, pull.remote])
        await runGit(root, ['config', `branch.${name}.merge`, pull.mergeRef])
        return name
      }
      if (await follows(root, name, pull)) return name
    }
    names.splice(0, names.length, `pull-${pull.number}-${n}`)
  }
}

/** Moves a branch forward that lacks commits of the pull request; one with commits of its own stays. */
async function fastForward(path: string, sha: string): Promise<void> {
  const [localAhead, remoteAhead] = await countApart(path, 'HEAD', sha)
  if (remoteAhead && !localAhead) await runGit(path, ['merge', '--quiet', '--ff-only', sha], FILES)
}

export interface CheckOutPull extends InPull {
  /** The branch from which the person asked, before the commits were fetched. */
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
  if (!(await readDirt(root)).trackedDirty) await fastForward(root, pull.headSha)
  return { branch, headSha: await requireCommit(root, 'HEAD') }
}

/** In a new folder within `parent`. */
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
  let path = join(parent, name)
  for (let n = 2; existsSync(path); n++) path = join(parent, `${name}-${n}`)
  await mkdir(parent, { recursive: true })
  await addWorktreeFolder(root, path, ['--quiet', '--', path, branch])
  await fastForward(path, pull.headSha)
  return { path, branch }
}

export interface SyncPullCheckout extends InPull {
  path: string
  mode: PullRequestSyncMode
  /** Those that a reset may throw away; undefined for any. */
  localAhead?: number
}
/** Looked at again right before: the person, or an agent, may have worked there since the page last asked. */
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
  // New files are in nobody's way unless the pull request has them too; then git itself refuses.
  if (mode === 'fastForward' ? trackedDirty : dirty) return tell({ kind: 'dirty' })
  switch (mode) {
    case 'fastForward':
      if (localAhead) return tell({ kind: 'notFastForward', localAhead, remoteAhead })
      await runGit(path, ['merge', '--quiet', '--ff-only', sha], FILES)
      return tell({ kind: 'updated', commits: remoteAhead })
    case 'rebase':
      await requireNoSettledMerge(path, [sha], 'Merge in a terminal instead.')
      try {
        // There was nothing to put aside a moment ago. What an agent writes just now stays where it is.
        await runGit(path, ['-c', 'rebase.autoStash=false', 'rebase', '--quiet', sha], FILES)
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
      // One more was made since the person was asked.
      if (localAhead !== (request.localAhead ?? localAhead))
        return tell({ kind: 'notFastForward', localAhead, remoteAhead })
      // Nothing was changed here a moment ago. What an agent writes just now stays.
      await runGit(path, ['reset', '--quiet', '--keep', sha], FILES)
      return tell({ kind: 'reset', discarded: localAhead })
  }
}

export interface ForcePushPull extends InPull {
  path: string
  expectedHeadSha: string
  /** Those that may be published; undefined for any. */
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
