import type { GitExchange, GitRepoSnapshot } from '@shared/contract/git.ts'
import { quoteShellWord } from '@shared/terminals/blocks/prompt-submission.ts'
import { currentBranch, requireStill } from './current-branch.ts'
import { requireMergeRoom, tryMerge } from './merge-room.ts'
import { runAlone } from './alone.ts'
import { readRepoSnapshot } from './watch/repo-snapshot.ts'
import { findCommit, requireRepository } from './repository.ts'
import { GitError, runGit } from './run-git.ts'
import { withSubmodules } from './submodules.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'
import { requireNoSettledMerge } from './settled-merges.ts'
import { droppedError, findDropped, findTakenBack, rebaseWithout, takenBackError } from './taken-back.ts'
import { beginOperation } from './undo-operation.ts'

export interface WithSnapshot {
  cwd: string
  /** The branch that was checked out when the person asked. The request is refused when another one is checked out by now. */
  branch?: string | null
  limit: number
}
type Answer = Promise<GitRepoSnapshot | null>

export const NETWORK = { timeoutMs: 10 * 60_000, env: { GIT_EDITOR: 'true' } }

/** Lists the names of the remotes. The first one gets new branches and tags. */
export async function listRemotes(root: string): Promise<string[]> {
  const remotes = (await runGit(root, ['remote'])).split('\n').filter(Boolean)
  const wanted = (await runGit(root, ['config', 'remote.pushDefault'], { goodCodes: [1] })).trim()
  const main = [wanted, 'origin'].find(name => remotes.includes(name))
  return main ? [main, ...remotes.filter(name => name !== main)] : remotes
}
/** Accepts only names of existing remotes, because git would also take an address or an option in their place. */
export async function requireRemote(root: string, name: string): Promise<string> {
  if (!(await listRemotes(root)).includes(name) || name.startsWith('-'))
    throw new GitError(`There is no remote ${name}.`)
  return name
}
export async function findMainRemote(root: string): Promise<string> {
  const [remote] = await listRemotes(root)
  if (!remote)
    throw new GitError(
      'This repository has no remote to push to. Add one in a terminal: git remote add origin ADDRESS',
      'needsTerminal',
    )
  return remote
}
/**
 * Returns the name of the local branch that follows a remote one, even if it doesn't exist yet. The branch of the same name may
 * follow another remote: `main` that of `origin`, but not that of a fork.
 */
export async function findFollower(root: string, theirs: string): Promise<{ name: string; isNew: boolean }> {
  const [, remote = '', branch = ''] = /^refs\/remotes\/([^/]+)\/(.+)$/.exec(theirs) ?? []
  for (let n = 0; ; n++) {
    const name = n ? `${remote}-${branch}${n > 1 ? `-${n}` : ''}` : branch
    const ref = `refs/heads/${name}`
    if (!(await findCommit(root, ref))) return { name, isNew: true }
    const upstream = (await runGit(root, ['for-each-ref', '--format=%(upstream)', ref])).trim()
    // A branch that was never told what to follow belongs to the main remote.
    const followed = upstream || `refs/remotes/${(await listRemotes(root))[0]}/${name}`
    if (followed === theirs) return { name, isNew: false }
  }
}

async function fetch(root: string, signal?: AbortSignal): Promise<void> {
  if ((await listRemotes(root)).length)
    await runGit(root, ['fetch', '--all', '--prune', '--quiet'], { ...NETWORK, signal })
}
async function requireNoConflict(root: string, upstream: string): Promise<void> {
  // Without local commits, the merge is a fast-forward and can't conflict.
  if (!(await runGit(root, ['rev-list', '-1', 'HEAD', `^${upstream}`]))) return
  const [conflict] = (await tryMerge(root, 'HEAD', upstream)).conflicts
  if (conflict)
    throw new GitError(
      `The commits here and those of the remote conflict in ${conflict}, so nothing was merged. Pull yourself to settle that.`,
    )
}
async function mergeUpstream(
  root: string,
  branch: string | null,
  how: '--no-rebase' | '--rebase',
  { asked, bringsBack, news }: GitExchange,
): Promise<void> {
  await runAlone(root, async () => {
    await requireStill(root, branch, 'nothing was merged')
    const takenBack = branch && !bringsBack ? await findTakenBack(root, branch) : null
    if (takenBack) throw takenBackError(takenBack)
    const dropped = branch ? await findDropped(root, branch) : []
    if (dropped.length && how !== '--rebase' && !bringsBack) throw droppedError()
    const name = ['rev-parse', '--symbolic-full-name', '@{upstream}']
    const upstream = (await runGit(root, name)).trim()
    const count = Number(await runGit(root, ['rev-list', '--count', upstream, '^HEAD']))
    const isNew = dropped.length > 0 || count > 0
    if (how === '--rebase') {
      // Does nothing when the remote has nothing new, because `git pull --rebase` would still rebase, and drop local merges.
      if (!isNew) return
      await requireNoSettledMerge(root, [upstream, ...dropped], 'Pull without rebase instead.')
    }
    if (news === 'waits' && (asked ? count > asked : isNew))
      throw new GitError(
        'The remote has new commits. They wait, as an agent works on these files.',
        'newsWaits',
      )
    if (news === 'merged' && isNew) await requireNoConflict(root, upstream)
    // Pulls from the commits that were fetched before (`.` as the remote). A second fetch would keep other changes of the
    // checkout waiting.
    const here = ['pull', '--quiet', '--no-edit', how, '.', upstream]
    // Commits that were dropped at the remote are left out of the rebase by hand, because git can't find them with `.` as the
    // remote.
    const args = dropped.length && how === '--rebase' ? await rebaseWithout(root, upstream, dropped) : here
    const repository = await requireRepository(root)
    const target =
      how === '--rebase' ? upstream : await requireMergeRoom(repository, upstream, { isPull: true })
    await withSubmodules(root, () => beginOperation(repository, args, target, NETWORK))
  })
}
async function pull(root: string, how: '--no-rebase' | '--rebase', exchange: GitExchange): Promise<void> {
  const { branch, upstream } = await readGitStatus({ root }, 'normal')
  if (!upstream) throw new GitError('This branch has no branch on a remote to pull from. Publish it first.')
  if (exchange.news !== 'known') await runGit(root, ['fetch', '--prune', '--quiet'], NETWORK)
  await mergeUpstream(root, branch, how, exchange)
}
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

/** Background fetches by repository. A person's request aborts them, because their remote may never answer. */
const unasked = new Map<string, AbortController>()

const thenTell =
  <T extends WithSnapshot>(change: (root: string, request: T) => Promise<void>) =>
  async (request: T): Answer => {
    const { root, commonDir } = await requireRepository(request.cwd)
    unasked.get(commonDir)?.abort()
    await requireStill(root, request.branch, 'nothing was done')
    await change(root, request)
    return await readRepoSnapshot(request)
  }
const fetchAsked = thenTell(root => fetch(root))
export async function fetchRepository({
  unasked: isUnasked,
  ...request
}: WithSnapshot & { unasked?: boolean }): Answer {
  if (!isUnasked) return await fetchAsked(request)
  const { root, commonDir } = await requireRepository(request.cwd)
  const own = new AbortController()
  unasked.get(commonDir)?.abort()
  unasked.set(commonDir, own)
  try {
    await fetch(root, own.signal)
  } catch (error) {
    if (!own.signal.aborted) throw error
  } finally {
    if (unasked.get(commonDir) === own) unasked.delete(commonDir)
  }
  return await readRepoSnapshot(request)
}
type ExchangeRequest = WithSnapshot & GitExchange
export const pullRepository = thenTell((root, request: ExchangeRequest) => pull(root, '--no-rebase', request))
export const pullRepositoryRebase = thenTell((root, request: ExchangeRequest) =>
  pull(root, '--rebase', request),
)
export const pushRepository = thenTell((root, { bringsBack }: ExchangeRequest) => push(root, bringsBack))
export const syncRepository = thenTell(async (root, exchange: ExchangeRequest) => {
  const branch = await currentBranch(root)
  if (exchange.news !== 'known') await fetch(root)
  // Another branch may have been checked out during the fetch. The status below has to be that of the same branch.
  await requireStill(root, branch, 'nothing was merged or pushed')
  if ((await readGitStatus({ root }, 'normal')).behind)
    await mergeUpstream(root, branch, '--no-rebase', exchange)
  const { ahead, upstream } = await readGitStatus({ root }, 'normal')
  await requireStill(root, branch, 'nothing was pushed')
  if (ahead || !upstream) await push(root, exchange.bringsBack)
})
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
