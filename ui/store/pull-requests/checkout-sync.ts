/*
 * Finds, updates and force-pushes local checkouts of pull requests, and keeps what is known about
 * them. In `usePullRequestCheckoutSync`, both kinds of change run through `change`, which applies
 * the reply to the store and turns a failure into a call of `onError` and null.
 * `usePullRequestCheckoutSyncState` keeps one entry per pull request in a bounded map that all its
 * users share. The two don't call each other: the caller passes what `readCheckouts` found to
 * `recordRead`, and calls `beginAuthoritativeSync` before a change.
 */
import { type PullRequestId, readPullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type {
  PullRequestCheckoutStatus,
  PullRequestCheckoutSyncResult,
  PullRequestSyncMode,
} from '@shared/pull-requests/checkouts.ts'
import { reactive } from 'vue'
import { pullRequestKey } from '@/model/app/keys.ts'
import {
  checkoutNoticeFingerprint,
  emptyCheckoutSyncEntry,
  type PullRequestCheckout,
  type PullRequestCheckoutSyncEntry,
} from '@/model/pull-requests/checkouts/checkout-sync.ts'
import { shortPullRequestReference } from '@/model/pull-requests/references.ts'
import { findPullRequestSummary, unwrapPullRequestSummary } from '@/model/pull-requests/summaries.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { state } from '../app/state.ts'
import { useVelmora } from '../useVelmora.ts'

export type CheckoutResult = PullRequestCheckoutSyncResult<GitLinkedWorktree>
interface OfCheckout {
  projectId: string
  pullId: PullRequestId
  checkout: Pick<PullRequestCheckout, 'path' | 'kind'>
  onError: (error: unknown) => void
}
export interface PullRequestCheckoutSync {
  /** Finds the folders in which the pull request is checked out. Resolves with null on failure; the error is only logged. */
  readCheckouts: (projectId: string, pullId: PullRequestId) => Promise<PullRequestCheckoutStatus | null>
  /** Brings a checkout of the pull request up to date. Resolves with null on failure; `onError` gets the error. */
  updateCheckout: (
    of: OfCheckout & {
      mode: PullRequestSyncMode
      /** How many local commits the user has agreed to lose. If there are more by now, the reset is refused. */
      localAhead?: number
    },
  ) => Promise<CheckoutResult | null>
  forcePushCheckout: (
    of: OfCheckout & {
      expectedHeadSha: string
      /** How many local commits the user has seen. If there are more by now, the push is refused. */
      localAhead?: number
    },
  ) => Promise<CheckoutResult | null>
  /** Returns the name of the pull request for use in sentences. */
  describePullRequest: (projectId: string, pullId: PullRequestId) => string
  pullRequestAuthor: (projectId: string, pullId: PullRequestId) => string | null
  pullRequestHeadRef: (projectId: string, pullId: PullRequestId) => string | null
  /** Whether the pull request comes from another repository. Null if its details aren't loaded. */
  pullRequestIsCrossRepository: (projectId: string, pullId: PullRequestId) => boolean | null
}

export function usePullRequestCheckoutSync(): PullRequestCheckoutSync {
  const store = useVelmora()
  const summaryOf = (projectId: string, pullId: PullRequestId) =>
    unwrapPullRequestSummary(findPullRequestSummary(state, projectId, pullId))
  const pullRequestAuthor = (projectId: string, pullId: PullRequestId) =>
    summaryOf(projectId, pullId)?.authorLogin ?? null

  async function change(
    { projectId, onError }: OfCheckout,
    send: (cwd: string) => Promise<CheckoutResult>,
  ): Promise<CheckoutResult | null> {
    try {
      // Both checks throw inside the `try`, so their messages reach `onError` in the same way as
      // an error from the backend.
      if (!hasBackend()) throw new Error('The desktop backend is not running, so nothing was changed.')
      // This is the folder of the project, even if the checkout is a linked worktree elsewhere;
      // that one is sent as `checkoutPath`.
      const cwd = store.getProjectById(projectId)?.path
      if (!cwd) throw new Error('That project is no longer open, so nothing was changed.')
      const result = await send(cwd)
      const { kind, outcome, path, repoSnapshot, worktrees } = result
      // The list of worktrees is applied whatever the outcome is.
      if (worktrees) store.applyLinkedWorktrees(projectId, worktrees)
      // Other outcomes are returned without a reload, so a result that isn't null doesn't prove
      // that the checkout has changed. Callers have to look at `outcome.kind`.
      if (outcome.kind === 'updated' || outcome.kind === 'reset') {
        // The update has succeeded. If reloading the folder's state fails, that isn't reported as a failure of the update.
        const refreshed =
          kind === 'project'
            ? store.refreshGitStatusAfterMutation(projectId, {
                ...(repoSnapshot && { repoSnapshot }),
                withWorktree: true,
              })
            : store.refreshGitLinkedWorktree(projectId, path)
        // `Promise.resolve` makes `catch` usable even if a refresh returns no promise. Because of
        // the wait, the caller gets the result only when the reload has finished or failed.
        await Promise.resolve(refreshed).catch((error: unknown) =>
          recordError(state, 'git', error, { silent: true }),
        )
      }
      return result
    } catch (error) {
      onError(error)
      return null
    }
  }

  return {
    async readCheckouts(projectId, pullId) {
      const cwd = store.getProjectById(projectId)?.path
      // Here null comes without a log entry, unlike after a failed request.
      if (!cwd || !hasBackend()) return null
      try {
        return await invokeBackend('get_git_pull_request_sync_status', { cwd, ...readPullRequestId(pullId) })
      } catch (error) {
        recordError(state, 'git', error, { silent: true })
        return null
      }
    },
    updateCheckout: of =>
      change(of, cwd => {
        const { pullId, checkout, mode, localAhead } = of
        const { path: checkoutPath, kind } = checkout
        const payload = { cwd, ...readPullRequestId(pullId), checkoutPath, kind, mode, localAhead }
        return invokeBackend('sync_git_pull_request_checkout', payload)
      }),
    forcePushCheckout: of =>
      change(of, cwd => {
        const { pullId, checkout, expectedHeadSha, localAhead } = of
        const payload = {
          cwd,
          ...readPullRequestId(pullId),
          checkoutPath: checkout.path,
          expectedHeadSha,
          localAhead,
        }
        return invokeBackend('force_push_git_pull_request_checkout', payload)
      }),
    describePullRequest(projectId, pullId) {
      const author = pullRequestAuthor(projectId, pullId)
      const reference = shortPullRequestReference(pullId)
      // With an author, the text ends in a comma so that a sentence can go on after it, as in "…,
      // opened by dev1, is up to date".
      return author ? `Pull request ${reference}, opened by ${author},` : `Pull request ${reference}`
    },
    pullRequestAuthor,
    // Loaded details take precedence over the summary.
    pullRequestHeadRef: (projectId, pullId) =>
      state.pullRequests.detailsByKey[pullRequestKey(projectId, pullId)]?.headRef ??
      summaryOf(projectId, pullId)?.headRef ??
      null,
    // `??` replaces only a missing value, so a loaded `false` isn't turned into null.
    pullRequestIsCrossRepository: (projectId, pullId) =>
      state.pullRequests.detailsByKey[pullRequestKey(projectId, pullId)]?.isCrossRepository ?? null,
  }
}

const MOST_ENTRIES = 32
/**
 * A map keeps its keys in the order of insertion, which `set` relies on to find the oldest entry.
 */
const entries = reactive(new Map<string, PullRequestCheckoutSyncEntry>())
// Entries belong to the state they were read under, so they must not outlive its reset.
onAppStateReset(state, () => entries.clear(), { detached: true })

export interface PullRequestCheckoutSyncState {
  get: (projectId: string, pullId: PullRequestId) => PullRequestCheckoutSyncEntry | null
  set: (projectId: string, pullId: PullRequestId, patch: Partial<PullRequestCheckoutSyncEntry>) => void
  recordRead: (
    projectId: string,
    pullId: PullRequestId,
    status: { checkouts: PullRequestCheckout[]; headSha?: string | null },
  ) => void
  /** Call before a change. Results of earlier requests are then ignored. */
  beginAuthoritativeSync: (projectId: string, pullId: PullRequestId) => void
  /** Hides the notice about a checkout until there is something new to report. */
  dismiss: (projectId: string, pullId: PullRequestId, path: string) => void
}

export function usePullRequestCheckoutSyncState(): PullRequestCheckoutSyncState {
  const get = (projectId: string, pullId: PullRequestId) =>
    entries.get(pullRequestKey(projectId, pullId)) ?? null
  function set(projectId: string, pullId: PullRequestId, patch: Partial<PullRequestCheckoutSyncEntry>): void {
    const key = pullRequestKey(projectId, pullId)
    // The patch is laid over the present entry, or over an empty one, so callers pass only the
    // fields that change.
    const next = { ...(entries.get(key) ?? emptyCheckoutSyncEntry()), ...patch }
    // Setting an existing key would leave it at its old place. Deleting it first moves it to the
    // end, so the first key is the one that was set longest ago.
    entries.delete(key)
    entries.set(key, next)
    // With 32 entries, a new key makes 33: the first is deleted, and the loop ends at 32. The
    // entry just set is last, so it isn't the one dropped. Reading with `get` doesn't protect an
    // entry, because only `set` moves it.
    for (const oldest of entries.keys()) {
      if (entries.size <= MOST_ENTRIES) break
      entries.delete(oldest)
    }
  }
  return {
    get,
    set,
    // A `headSha` that is left out overwrites the earlier one with null. Dismissals and
    // `syncGeneration` aren't in the patch, so they survive a new read.
    recordRead: (projectId, pullId, { checkouts, headSha = null }) =>
      set(projectId, pullId, { checkouts, headSha, statusReadAtMs: Date.now(), staleCheckoutPaths: [] }),
    // Counts from 0 without an entry, so the first change gives 1 and the next 2. A reader has to
    // note the number before its request and compare it afterwards, because `recordRead` stores
    // whatever it is given.
    beginAuthoritativeSync: (projectId, pullId) =>
      set(projectId, pullId, { syncGeneration: (get(projectId, pullId)?.syncGeneration ?? 0) + 1 }),
    dismiss(projectId, pullId, path) {
      const entry = get(projectId, pullId)
      const checkout = entry?.checkouts.find(known => known.path === path)
      // A path that isn't among the known checkouts has no notice to hide.
      if (!entry || !checkout) return
      // A fingerprint is stored instead of a flag, so that comparing it with a fresh one shows
      // whether the checkout or the head commit has changed. The other dismissals are copied,
      // because the patch replaces the whole `dismissed` object.
      const dismissed = { ...entry.dismissed, [path]: checkoutNoticeFingerprint(checkout, entry.headSha) }
      set(projectId, pullId, { dismissed })
    },
  }
}
