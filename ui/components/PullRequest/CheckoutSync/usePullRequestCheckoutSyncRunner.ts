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
  syncOnOpen: (projectId: string, number: number) => Promise<void>
  /** When the person refreshes, fast-forwards the checkouts that have no local changes or commits. */
  syncOnRefresh: (projectId: string, number: number) => Promise<void>
  resolveDivergence: (
    projectId: string,
    number: number,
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
    number: number,
    syncingPath: string | null,
    work: () => Promise<unknown>,
  ) =>
    flow.guard(CHECKOUT_SYNC_ACTION, projectId, number, async () => {
      sync.set(projectId, number, { syncing: true, syncingPath })
      try {
        await work()
        return true
      } finally {
        sync.set(projectId, number, { syncing: false, syncingPath: null })
      }
    })

  return {
    async syncOnOpen(projectId, number) {
      const entry = sync.get(projectId, number)
      if (!hasBackend() || !entry?.checkouts.length) return
      const { statusReadAtMs, syncGeneration } = entry
      if (statusReadAtMs !== null && Date.now() - statusReadAtMs < CHECKOUT_STATUS_REUSE_MS) return
      await flow.guard(`${CHECKOUT_SYNC_ACTION}OnOpen`, projectId, number, async () => {
        const status = await client.readCheckouts(projectId, number)
        if (!status || sync.get(projectId, number)?.syncGeneration !== syncGeneration) return false
        const checkouts = status.checkouts.map(withFastForwardNotAttempted)
        sync.recordRead(projectId, number, { ...status, checkouts })
        return true
      })
    },
    async syncOnRefresh(projectId, number) {
      if (!hasBackend()) return
      sync.beginAuthoritativeSync(projectId, number)
      await whileSyncing(projectId, number, null, async () => {
        const status = await client.readCheckouts(projectId, number)
        if (!status) {
          const known = sync.get(projectId, number)?.checkouts ?? []
          sync.set(projectId, number, {
            checkouts: known.map(checkout => ({ ...checkout, fastForward: 'failed' })),
          })
          return
        }
        const checkouts: PullRequestCheckout[] = []
        let isRecounted = false
        for (const found of status.checkouts) {
          const { checkout, recounted } = await fastForward(projectId, number, found)
          checkouts.push(checkout)
          isRecounted ||= recounted
        }
        sync.recordRead(projectId, number, { checkouts, headSha: isRecounted ? null : status.headSha })
      })
    },
    async resolveDivergence(projectId, number, checkout) {
      sync.beginAuthoritativeSync(projectId, number)
      let choice: DivergenceChoice | null = null
      await whileSyncing(projectId, number, checkout.path, async () => {
        choice = await resolve(projectId, number, checkout)
      })
      return choice
    },
  }
}
