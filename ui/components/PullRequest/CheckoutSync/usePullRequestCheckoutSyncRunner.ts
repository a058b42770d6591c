/*
 * Runs the three ways to bring a pull request's checkouts up to date and records the results in
 * the shared sync state. Opening only reads; refreshing reads and then fast-forwards each
 * checkout; resolving hands one diverged checkout to the dialog flow. The last two share one guard
 * name and show a syncing mark while they work, whereas opening uses its own name and shows none.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestCheckout } from '@/model/pull-requests/checkouts/checkout-sync.ts'
import {
  CHECKOUT_STATUS_REUSE_MS,
  withFastForwardNotAttempted,
} from '@/model/pull-requests/checkouts/checkout-sync-texts.ts'
import { hasBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import {
  usePullRequestCheckoutSync,
  usePullRequestCheckoutSyncState,
} from '@/store/pull-requests/checkout-sync.ts'
import { createPullRequestActionFlow } from '../pull-request-action-flow.ts'
import { usePullRequestCheckoutFastForward } from './usePullRequestCheckoutFastForward.ts'
import type { DivergenceChoice } from './usePullRequestDivergenceChoice.ts'
import { usePullRequestDivergenceResolution } from './usePullRequestDivergenceResolution.ts'

/** Name of the action for all commands that update a pull request's checkouts, so that only one of them runs at a time. */
export const CHECKOUT_SYNC_ACTION = 'pullRequestCheckoutSync'

export interface PullRequestCheckoutSyncRunner {
  /** When a pull request is opened, reads the state of its local checkouts without changing them. */
  syncOnOpen: (projectId: string, pullId: PullRequestId) => Promise<void>
  /** When the person refreshes, fast-forwards the checkouts that have no local changes or commits. */
  syncOnRefresh: (projectId: string, pullId: PullRequestId) => Promise<void>
  resolveDivergence: (
    projectId: string,
    pullId: PullRequestId,
    checkout: PullRequestCheckout,
  ) => Promise<DivergenceChoice | null>
}

export function usePullRequestCheckoutSyncRunner(): PullRequestCheckoutSyncRunner {
  const client = usePullRequestCheckoutSync()
  const sync = usePullRequestCheckoutSyncState()
  const flow = createPullRequestActionFlow(useToastQueue())
  const { fastForward } = usePullRequestCheckoutFastForward()
  const { resolve } = usePullRequestDivergenceResolution(flow)

  /** Runs `work` and marks the checkouts as syncing meanwhile. Returns false if another sync is running. */
  const whileSyncing = (
    projectId: string,
    pullId: PullRequestId,
    syncingPath: string | null,
    work: () => Promise<unknown>,
  ) =>
    flow.guard(CHECKOUT_SYNC_ACTION, projectId, pullId, async () => {
      sync.set(projectId, pullId, { syncing: true, syncingPath })
      try {
        await work()
        return true
      } finally {
        // Runs after failures too, or the checkouts would stay marked as syncing.
        sync.set(projectId, pullId, { syncing: false, syncingPath: null })
      }
    })

  return {
    async syncOnOpen(projectId, pullId) {
      const entry = sync.get(projectId, pullId)
      if (!hasBackend() || !entry?.checkouts.length) return
      const { statusReadAtMs, syncGeneration } = entry
      // A recent read is reused: nothing happens until CHECKOUT_STATUS_REUSE_MS have passed. A
      // null time always leads to a read.
      if (statusReadAtMs !== null && Date.now() - statusReadAtMs < CHECKOUT_STATUS_REUSE_MS) return
      await flow.guard(`${CHECKOUT_SYNC_ACTION}OnOpen`, projectId, pullId, async () => {
        const status = await client.readCheckouts(projectId, pullId)
        // The generation was taken before the read. If it has changed since, another sync has
        // taken over and this result is dropped.
        if (!status || sync.get(projectId, pullId)?.syncGeneration !== syncGeneration) return false
        const checkouts = status.checkouts.map(withFastForwardNotAttempted)
        sync.recordRead(projectId, pullId, { ...status, checkouts })
        return true
      })
    },
    async syncOnRefresh(projectId, pullId) {
      if (!hasBackend()) return
      sync.beginAuthoritativeSync(projectId, pullId)
      await whileSyncing(projectId, pullId, null, async () => {
        const status = await client.readCheckouts(projectId, pullId)
        // Without a fresh status, keep the known checkouts and their counts, and mark each
        // fast-forward as failed.
        if (!status) {
          const known = sync.get(projectId, pullId)?.checkouts ?? []
          sync.set(projectId, pullId, {
            checkouts: known.map(checkout => ({ ...checkout, fastForward: 'failed' })),
          })
          return
        }
        const checkouts: PullRequestCheckout[] = []
        let isRecounted = false
        // One checkout at a time, in the order of the read, so their updates don't overlap.
        for (const found of status.checkouts) {
          const { checkout, recounted } = await fastForward(projectId, pullId, found)
          checkouts.push(checkout)
          isRecounted ||= recounted
        }
        // After a recount, the checkouts may have been compared with different commits, so no
        // single head applies to them all. The null also makes a later force push ask for a
        // refresh first.
        sync.recordRead(projectId, pullId, { checkouts, headSha: isRecounted ? null : status.headSha })
      })
    },
    async resolveDivergence(projectId, pullId, checkout) {
      sync.beginAuthoritativeSync(projectId, pullId)
      // Stays null if the guard doesn't run the work, so the caller can't tell that from a
      // declined choice.
      let choice: DivergenceChoice | null = null
      await whileSyncing(projectId, pullId, checkout.path, async () => {
        choice = await resolve(projectId, pullId, checkout)
      })
      return choice
    },
  }
}
