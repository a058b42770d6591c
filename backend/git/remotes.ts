import type { GitExchange, GitRepoSnapshot } from '@shared/contract/git.ts'
import { reasonOf } from '@shared/errors.ts'
import { currentBranch, requireStill } from './current-branch.ts'
import { requireMergeRoom, tryMerge } from './merge-room.ts'
import { runAlone } from './alone.ts'
import { push } from './push.ts'
import { isRefused } from './remote-logins.ts'
import { fetchFrom, fetchUnasked, listRemotes, NETWORK, WITHOUT_QUESTIONS } from './remote-names.ts'
import { readRepoSnapshot } from './watch/repo-snapshot.ts'
import type { Status } from './reads/parse-status.ts'
import { requireRepository } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { withSubmodules } from './submodules.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'
import { requireNoSettledMerge } from './settled-merges.ts'
import { droppedError, findDropped, findTakenBack, rebaseWithout, takenBackError } from './taken-back.ts'
import { beginOperation, readState, requireChangesBack, takeBackBegun } from './undo-operation.ts'

export interface WithSnapshot {
  cwd: string
  /** The branch that was checked out when the person asked. The request is refused when another one is checked out by now. */
  branch?: string | null
  limit: number
}
type Answer = Promise<GitRepoSnapshot | null>

/**
 * Fetches from the same remotes as `git fetch --all`, one by one: with that option, git writes FETCH_HEAD in any case. A remote that
 * fails keeps no other from being asked.
 */
async function fetch(root: string, from: (remote: string) => Promise<void>): Promise<void> {
  const skips = [
    'config',
    '--type=bool',
    '--get-regexp',
    String.raw`^remote\..*\.skip(defaultupdate|fetchall)$`,
  ]
  const skipped = (await runGit(root, skips, { goodCodes: [1] })).split('\n')
  // The last value counts: a repository may include a remote that the person's general settings skip.
  const isSkipped = (name: string) =>
    skipped.findLast(line => line.startsWith(`remote.${name}.skip`))?.endsWith(' true')
  const failures: unknown[] = []
  for (const name of await listRemotes(root)) {
    if (isSkipped(name)) continue
    await from(name).catch((error: unknown) => failures.push(error))
    if (reasonOf(failures.at(-1)) === 'stopped') break
  }
  if (!failures.length) return
  const last = failures.at(-1)
  // A missing login goes before other failures, because the fetch is then tried again with the person's forge accounts.
  throw reasonOf(last) === 'stopped'
    ? last
    : (failures.find(failure => isRefused(failure as GitError)) ?? last)
}
const conflictError = (path: string) =>
  new GitError(
    `The commits here and those of the remote conflict in ${path}, so nothing was merged. Pull yourself to settle that.`,
  )
async function requireNoConflict(root: string, upstream: string): Promise<void> {
  // Without local commits, the merge is a fast-forward and can't conflict.
  if (!(await runGit(root, ['rev-list', '-1', 'HEAD', `^${upstream}`]))) return
  const [conflict] = (await tryMerge(root, 'HEAD', upstream)).conflicts
  if (conflict) throw conflictError(conflict)
}
type PullWay = '--ff-only' | '--no-rebase' | '--rebase' | '--rebase=merges'
/** Returns how the person's settings join the commits here with those of the remote. By default, that is a merge. */
async function findPullWay(root: string, branch: string | null): Promise<PullWay> {
  const read = async (...args: string[]) =>
    (await runGit(root, ['config', ...args], { goodCodes: [1] })).trim()
  if ((await read('pull.ff')) === 'only') return '--ff-only'
  const wanted = (branch && (await read(`branch.${branch}.rebase`))) || (await read('pull.rebase'))
  if (/^m(erges)?$/.test(wanted)) return '--rebase=merges'
  return !wanted || /^(false|no|off|0)$/i.test(wanted) ? '--no-rebase' : '--rebase'
}
async function mergeUpstream(
  root: string,
  branch: string | null,
  wanted: PullWay,
  { asked, bringsBack, news, withMerge }: GitExchange,
): Promise<void> {
  await runAlone(root, async () => {
    await requireStill(root, branch, 'nothing was merged')
    const takenBack = branch && !bringsBack ? await findTakenBack(root, branch) : null
    if (takenBack) throw takenBackError(takenBack)
    const dropped = branch ? await findDropped(root, branch) : []
    const wantsRebase = wanted.startsWith('--rebase')
    if (dropped.length && !wantsRebase && !bringsBack) throw droppedError()
    const name = ['rev-parse', '--symbolic-full-name', '@{upstream}']
    const upstream = (await runGit(root, name)).trim()
    const hasOwn = (await runGit(root, ['rev-list', '-1', 'HEAD', `^${upstream}`])) !== ''
    // Without commits of its own, a branch is only moved forward. As a rebase, git would refuse that while any file has uncommitted
    // changes.
    const isRebase = wantsRebase && hasOwn
    const how = wantsRebase && !hasOwn ? '--ff-only' : wanted
    const count = Number(await runGit(root, ['rev-list', '--count', upstream, '^HEAD']))
    const isNew = dropped.length > 0 || count > 0
    if (isRebase) {
      // Does nothing when the remote has nothing new, because `git pull --rebase` would still rebase, and drop local merges.
      if (!isNew) return
      if (how === '--rebase')
        await requireNoSettledMerge(root, [upstream, ...dropped], 'Pull without rebase instead.')
    }
    if (news === 'waits' && (asked ? count > asked : isNew))
      throw new GitError(
        'The remote has new commits. They wait, as an agent works on these files.',
        'newsWaits',
      )
    if (news === 'merged' && isNew) await requireNoConflict(root, upstream)
    if (how === '--ff-only' && count && hasOwn)
      throw new GitError(
        'Both this branch and the remote have new commits, and your git settings allow no merge (pull.ff=only). Pull with rebase instead.',
        'onlyForward',
      )
    // Pulls from the commits that were fetched before (`.` as the remote). A second fetch would keep other changes of the
    // checkout waiting.
    const allowed = withMerge ? ['--ff'] : [] // Overrides `pull.ff=only`, which would refuse the merge.
    const noRebase = how === '--ff-only' ? ['--no-rebase'] : []
    const here = ['pull', '--quiet', '--no-edit', ...noRebase, how, ...allowed, '.', upstream]
    // Commits that were dropped at the remote are left out of the rebase by hand, because git can't find them with `.` as the
    // remote.
    const keepsMerges = how === '--rebase=merges'
    const args = dropped.length && isRebase ? await rebaseWithout(root, upstream, dropped, keepsMerges) : here
    const repository = await requireRepository(root)
    const target = isRebase ? upstream : await requireMergeRoom(repository, upstream, { isPull: true })
    try {
      await withSubmodules(root, () => beginOperation(repository, args, target, NETWORK))
    } catch (error) {
      // A rebase repeats each commit, and one of them can conflict where a merge of all would not. Any other error may be about an
      // operation that the person has begun.
      if (news !== 'merged' || reasonOf(error) !== 'conflicts') throw error
      const [conflict = 'some files'] = (await readState(repository)).conflicted
      await takeBackBegun(repository)
      throw conflictError(conflict)
    }
    if (isRebase) requireChangesBack(await readState(repository))
  })
}
/**
 * Fetches from the remote that a branch follows. Others aren't asked, because one that can't be reached would keep this branch from
 * being synced.
 */
async function fetchUpstream(root: string, branch: string | null): Promise<void> {
  await fetchFrom(root, (await runGit(root, ['config', `branch.${branch}.remote`])).trim())
}
/** Reads the status, and fails if the remote lacks the branch that the checked-out one follows. */
async function readFollowing(root: string): Promise<Status> {
  const status = await readGitStatus({ root }, 'normal')
  if (!status.goneUpstream) return status
  throw new GitError(
    `${status.goneUpstream} doesn't exist at the remote. If it was merged and deleted there, go on in another branch. Otherwise publish ${status.branch}.`,
  )
}
async function pull(root: string, exchange: GitExchange, how?: PullWay): Promise<void> {
  const { branch, upstream, goneUpstream } = await readGitStatus({ root }, 'normal')
  if (!upstream && !goneUpstream)
    throw new GitError('This branch has no branch on a remote to pull from. Publish it first.')
  if (exchange.news !== 'known') await fetchUpstream(root, branch)
  await readFollowing(root)
  const asked = exchange.withMerge ? '--no-rebase' : how
  await mergeUpstream(root, branch, asked ?? (await findPullWay(root, branch)), exchange)
}
/** Background fetches by repository. Each is ended before the next request, which would download the same commits again. */
const unasked = new Map<string, AbortController>()

const thenTell =
  <T extends WithSnapshot>(
    change: (root: string, request: T) => Promise<Pick<GitRepoSnapshot, 'pushed'> | void>,
  ) =>
  async (request: T): Answer => {
    const { root, commonDir } = await requireRepository(request.cwd)
    unasked.get(commonDir)?.abort()
    await requireStill(root, request.branch, 'nothing was done')
    const told = await change(root, request)
    const snapshot = await readRepoSnapshot(request)
    return snapshot && { ...snapshot, ...told }
  }
const fetchAsked = thenTell(root => fetch(root, remote => fetchFrom(root, remote)))
export async function fetchRepository({
  unasked: isUnasked,
  ...request
}: WithSnapshot & { unasked?: boolean }): Answer {
  if (!isUnasked) return await fetchAsked(request)
  const { root, commonDir } = await requireRepository(request.cwd)
  unasked.get(commonDir)?.abort()
  const stop = new AbortController()
  unasked.set(commonDir, stop)
  const options = { ...NETWORK, env: WITHOUT_QUESTIONS, signal: stop.signal }
  try {
    await fetch(root, remote => fetchUnasked(root, remote, options))
  } catch (error) {
    if (!stop.signal.aborted) throw error
  } finally {
    if (unasked.get(commonDir) === stop) unasked.delete(commonDir)
  }
  return await readRepoSnapshot(request)
}
type ExchangeRequest = WithSnapshot & GitExchange
export const pullRepository = thenTell((root, request: ExchangeRequest) => pull(root, request))
export const pullRepositoryRebase = thenTell((root, request: ExchangeRequest) =>
  pull(root, request, '--rebase'),
)
export const pushRepository = thenTell(async (root, { bringsBack }: ExchangeRequest) => ({
  pushed: await push(root, bringsBack),
}))
export const syncRepository = thenTell(async (root, exchange: ExchangeRequest) => {
  const branch = await currentBranch(root)
  const { upstream: followed, goneUpstream } = await readGitStatus({ root }, 'normal')
  if (exchange.news !== 'known' && (followed ?? goneUpstream)) await fetchUpstream(root, branch)
  // Another branch may have been checked out during the fetch. The status below has to be that of the same branch.
  await requireStill(root, branch, 'nothing was merged or pushed')
  if ((await readFollowing(root)).behind)
    await mergeUpstream(root, branch, await findPullWay(root, branch), exchange)
  const { ahead, upstream } = await readGitStatus({ root }, 'normal')
  await requireStill(root, branch, 'nothing was pushed')
  return { pushed: ahead || !upstream ? await push(root, exchange.bringsBack) : 0 }
})
