/*
 * Tries to fast-forward one checkout and returns its new state, without writing to the shared sync
 * state itself. The private move function decides whether to try, calls the client and translates
 * the outcome into counts and a fastForward result. The returned fastForward function wraps this
 * so that callers always get a checkout with a recounted flag.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestCheckout } from '@/model/pull-requests/checkouts/checkout-sync.ts'
import {
  checkoutIdentity,
  describeCheckoutLocation,
  formatCommitCount,
  withFastForwardNotAttempted,
} from '@/model/pull-requests/checkouts/checkout-sync-texts.ts'
import { recordError } from '@/store/app/app-log.ts'
import { state } from '@/store/app/state.ts'
import { usePullRequestCheckoutSync } from '@/store/pull-requests/checkout-sync.ts'
import { useCheckoutToasts } from './useCheckoutToasts.ts'

interface Moved {
  checkout: PullRequestCheckout
  /** Whether the pull request had a newer commit than the one with which the other checkouts were compared. */
  recounted: boolean
}

/** Fast-forwards a checkout to its pull request, unless local changes or commits prevent it. */
export function usePullRequestCheckoutFastForward(): {
  fastForward: (projectId: string, pullId: PullRequestId, checkout: PullRequestCheckout) => Promise<Moved>
} {
  const client = usePullRequestCheckoutSync()
  const { tell } = useCheckoutToasts()

  async function move(
    projectId: string,
    pullId: PullRequestId,
    checkout: PullRequestCheckout,
  ): Promise<PullRequestCheckout | Moved> {
    if (!checkout.remoteAhead) return checkout
    // Checked only after remoteAhead, so a checkout with nothing to fetch comes back unchanged
    // even if it is dirty.
    if (checkout.dirty || checkout.localAhead || !checkout.branch)
      return withFastForwardNotAttempted(checkout)
    const result = await client.updateCheckout({
      projectId,
      pullId,
      checkout: checkoutIdentity(checkout),
      mode: 'fastForward',
      onError: error => recordError(state, 'git', error, { silent: true }),
    })
    // No result means that the update failed. It counts as refused only if the pull request is
    // known to come from the same repository and its head branch is known to differ from the
    // checkout's. If either is unknown, it counts as failed.
    if (!result) {
      const headRef = client.pullRequestHeadRef(projectId, pullId)
      const isElsewhere =
        client.pullRequestIsCrossRepository(projectId, pullId) === false &&
        !!headRef &&
        headRef !== checkout.branch
      return { ...checkout, fastForward: isElsewhere ? 'refused' : 'failed' }
    }
    const { outcome } = result
    switch (outcome.kind) {
      case 'updated':
        tell({
          title: 'Updated from pull request',
          color: 'success',
          icon: 'i-lucide-arrow-down-to-line',
          text: [
            `Fast-forwarded ${formatCommitCount(outcome.commits)} in ${describeCheckoutLocation(checkout)}.`,
          ],
        })
        // Both counts are zero: localAhead was already checked above, and the missing commits have
        // just been added.
        return { ...checkout, localAhead: 0, remoteAhead: 0 }
      case 'upToDate':
        return { ...checkout, remoteAhead: 0 }
      // The update counted anew, so its numbers replace those of the earlier read, and the caller
      // learns that they may belong to another commit.
      case 'notFastForward': {
        const { localAhead, remoteAhead } = outcome
        return {
          checkout: { ...checkout, localAhead, remoteAhead, fastForward: 'refused' },
          recounted: true,
        }
      }
      case 'dirty':
        return { ...checkout, dirty: true, fastForward: 'refused' }
      case 'reset':
        return checkout
    }
  }
  return {
    async fastForward(projectId, pullId, checkout) {
      const moved = await move(projectId, pullId, checkout)
      // Only the recounted case returns a wrapped checkout, so the presence of that key tells the
      // two shapes apart.
      return 'recounted' in moved ? moved : { checkout: moved, recounted: false }
    },
  }
}
