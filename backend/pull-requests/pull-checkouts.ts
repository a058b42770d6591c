/*
 * Resolves the branch behind a pull request, then lets git check it out, put it in a worktree,
 * sync it or force-push it. Each operation first combines the forge's record with the commit from
 * `LocalPulls` into one `PullBranch`, and hands that to `pullClient` for the git step. Operations
 * that create a checkout can be stopped during the lookup, while status, sync and force push
 * simply wait for it. After a sync or a push, the worktrees are listed again, so the result shows
 * the state after the git step.
 */
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type {
  PullRequestCheckout,
  PullRequestCheckoutStatus,
  PullRequestCheckoutSyncResult,
  PullRequestSyncMode,
} from '@shared/pull-requests/checkouts.ts'
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { pullRequestPlace } from '@shared/remote-places.ts'
import { pullClient } from './git/pull-client.ts'
import { whenStopped, whileStoppable } from '../git/remote-stops.ts'
import { LinkedWorktrees } from '../git/worktrees/linked-worktrees.ts'
import type { Backend } from '../service.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import type { PullBranch } from './git/pull-checkouts.ts'
import type { LocalPulls } from './local-pulls.ts'
import { siblingUrl } from './project-repos.ts'
import type { OfPull, Place, PullReader } from './pull-reader.ts'

const RECENT_COMMITS = 10

export class PullCheckouts {
  private readonly worktrees: LinkedWorktrees

  constructor(
    private readonly backend: Backend,
    private readonly reader: PullReader,
    private readonly local: LocalPulls,
    private readonly accounts: ForgeAccounts,
  ) {
    this.worktrees = new LinkedWorktrees(backend)
  }

  /** Finds out from where a pull request's branch is pulled, and to where it is pushed. */
  private async branch(of: OfPull): Promise<{ place: Place; pull: PullBranch }> {
    const { number } = of
    const place = await this.reader.findPull(of)
    const { headSha } = await this.local.range(place, number, true)
    // `force` is false, so this may be a stored record that is refreshed in the background. The
    // commit above comes from `range` instead.
    const { detail, rights } = (await this.reader.facts(place, number, false)).value
    const { headRef, isCrossRepository, headRepoFullName } = detail
    const { repo, forge } = place
    const own = { number, headRef, headSha, address: repo.url }
    // A head branch `fix` in the same repository becomes `refs/heads/fix` at the configured
    // remote. A missing right to push changes nothing but `push`.
    if (!isCrossRepository) {
      const push = rights.pushHead ? 'upstream' : 'blocked'
      return { place, pull: { ...own, remote: repo.remote, mergeRef: `refs/heads/${headRef}`, push } }
    }
    // If a remote already leads to the fork, its name and address are used and `fork` stays
    // undefined. Otherwise the address also takes the place of the remote's name, and `fork` holds
    // the repository's full name.
    if (headRepoFullName !== null && rights.pushHead) {
      const known = repo.remotes.find(({ repoFullName }) => repoFullName === headRepoFullName)
      const address = known?.url ?? siblingUrl(repo, headRepoFullName)
      const remote = known?.name ?? address
      const fork = known ? undefined : headRepoFullName
      const mergeRef = `refs/heads/${headRef}`
      return { place, pull: { ...own, remote, address, mergeRef, push: 'fork', fork } }
    }
    const pullRef = forge.pullRef(number)
    // Uses the fork's own address, because this repository may have a branch with the same name.
    const address = pullRef || !headRepoFullName ? repo.url : siblingUrl(repo, headRepoFullName)
    const remote = address === repo.url ? repo.remote : address
    // For pull request 12 of a deleted fork, at a forge without a pull ref, this gives
    // `refs/pull/12/head` at this repository's own address. If the fork still exists, its branch
    // is used instead.
    const mergeRef = pullRef ?? (headRepoFullName ? `refs/heads/${headRef}` : `refs/pull/${number}/head`)
    const fork = headRepoFullName ?? 'a deleted fork'
    return { place, pull: { ...own, remote, address, mergeRef, push: 'blocked', fork } }
  }

  /** Works like `branch`, but the person can stop it while the forge doesn't answer. Nothing is checked out then. */
  private async branchUntilStopped(of: OfPull): Promise<{ place: Place; pull: PullBranch }> {
    // Losing the race doesn't cancel `branch`. Its requests may still finish and fill the stored
    // answers, but their result is dropped here.
    return await whileStoppable(pullRequestPlace(of.cwd, pullRequestId(of)), () =>
      Promise.race([this.branch(of), whenStopped()]),
    )
  }

  async checkOut(of: OfPull): Promise<{ branch: string; headSha: string }> {
    const { cwd } = of
    // Read before the lookup, which may take long, so `from` describes the folder as it was when
    // the person asked.
    const from = (await pullClient.run('readForgeRemotes', { cwd }))?.branch ?? null
    const { pull } = await this.branchUntilStopped(of)
    return await pullClient.run('checkOutPull', { cwd, pull, from })
  }

  async addWorktree(
    wanted: OfPull & { parentDir: string | null; allowLowDisk?: true },
  ): Promise<GitLinkedWorktree> {
    const { cwd, number, parentDir, allowLowDisk } = wanted
    const { place, pull } = await this.branchUntilStopped(wanted)
    const { documents } = this.backend.database
    const parent = await this.worktrees.findParent({ cwd, parentDir, allowLowDisk })
    const { path } = await pullClient.run('addPullWorktree', { cwd, pull, parent })
    const { detail } = (await this.reader.facts(place, number, false)).value
    const base = await pullClient.run('bringBranchHere', { cwd, name: detail.baseRef })
    // The name is cut before it is trimmed, so a cut after a space leaves none at the end. With
    // `#12 ` in front, 56 characters remain for the title.
    documents.put('worktree', path, {
      displayName: `#${number} ${detail.summary.title}`.slice(0, 60).trim(),
      awaitingName: false,
      threadId: null,
      targetBranch: base,
      pullRequest: number,
      pullRequestRepo: place.repo.repoFullName,
      pullRequestPush: pull.push,
    })
    // Compares paths as plain strings, so `addPullWorktree` has to return the path exactly as the
    // list spells it.
    const made = (await this.worktrees.list(cwd)).find(worktree => worktree.path === path)
    if (!made) throw new Error(`The new folder ${path} is gone.`)
    return made
  }

  async status(of: OfPull): Promise<PullRequestCheckoutStatus> {
    const { pull } = await this.branch(of)
    const checkouts = await pullClient.run('readPullCheckouts', { cwd: of.cwd, pull })
    return { checkouts, headSha: pull.headSha }
  }

  private async withLists(
    cwd: string,
    kind: PullRequestCheckout['kind'],
  ): Promise<Pick<PullRequestCheckoutSyncResult<GitLinkedWorktree>, 'repoSnapshot' | 'worktrees'>> {
    const worktrees = await this.worktrees.list(cwd)
    if (kind === 'environment') return { worktrees }
    return {
      worktrees,
      repoSnapshot: await pullClient.run('readRepoSnapshot', { cwd, limit: RECENT_COMMITS }),
    }
  }
  async sync(
    wanted: OfPull & {
      checkoutPath: string
      kind: PullRequestCheckout['kind']
      mode: PullRequestSyncMode
      localAhead?: number
    },
  ): Promise<PullRequestCheckoutSyncResult<GitLinkedWorktree>> {
    const { cwd, checkoutPath: path, kind, mode, localAhead } = wanted
    const { pull } = await this.branch(wanted)
    const result = await pullClient.run('syncPullCheckout', { cwd, pull, path, mode, localAhead })
    // `kind` and `path` follow the spread, so the caller's values win over fields of the same name
    // in `result`.
    return { ...result, kind, path, ...(await this.withLists(cwd, kind)) }
  }
  async forcePush(
    wanted: OfPull & { checkoutPath: string; expectedHeadSha: string; localAhead?: number },
  ): Promise<PullRequestCheckoutSyncResult<GitLinkedWorktree>> {
    const { cwd, number, checkoutPath: path, expectedHeadSha, localAhead } = wanted
    const { place, pull } = await this.branch(wanted)
    const login = await this.accounts.gitLogin(place.repo)
    const name = pullRequestPlace(cwd, pullRequestId(wanted))
    const push = { place: name, cwd, pull, path, expectedHeadSha, localAhead, login }
    const { pushedSha } = await pullClient.run('forcePushPull', push)
    // Not awaited, and a failure is ignored: the push has already succeeded, and a forge that
    // doesn't answer mustn't make it look failed.
    void this.reader.factsAnew(place, number).catch(() => {})
    // No caller passes the kind here, unlike in `sync`, so it is derived from the path. Just the
    // project's own folder gets a new `repoSnapshot`.
    const kind = path === place.repo.root ? 'project' : 'environment'
    const outcome = { kind: 'upToDate' } as const
    const lists = await this.withLists(cwd, kind)
    return { outcome, kind, path, previousSha: expectedHeadSha, pushedSha, ...lists }
  }
}
