import type { GitExchange, GitRepoSnapshot } from '@shared/contract/git.ts'
import { currentBranch, requireStill } from './current-branch.ts'
import { requireMergeRoom, tryMerge } from './merge-room.ts'
import { runAlone } from './alone.ts'
import { push } from './push.ts'
import { listRemotes, NETWORK } from './remote-names.ts'
import { readRepoSnapshot } from './watch/repo-snapshot.ts'
import { requireRepository } from './repository.ts'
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
