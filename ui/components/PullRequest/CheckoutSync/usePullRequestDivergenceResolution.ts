/*
 * Carries out the confirmed choice for a diverged checkout, reports it in a toast and adjusts the
 * stored counts. The choice step supplies the checkout, which for rebase and reset is freshly
 * read, and its identity and localAhead go with the request. After a success, settle writes the
 * counts that follow from the outcome, so no further read is needed for this checkout. A null
 * result means that nothing was moved.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestCheckout } from '@/model/pull-requests/checkouts/checkout-sync.ts'
import {
  checkoutIdentity,
  countChangedMessage,
  describeCheckoutLocation,
  forcePushedHeadSha,
  formatCommitCount,
  replacedHint,
  undoHint,
} from '@/model/pull-requests/checkouts/checkout-sync-texts.ts'
import { capitalizeFirst } from '@/model/pull-requests/formatters.ts'
import {
  usePullRequestCheckoutSync,
  usePullRequestCheckoutSyncState,
} from '@/store/pull-requests/checkout-sync.ts'
import type { PullRequestActionFlow } from '../pull-request-action-flow.ts'
import { useCheckoutToasts } from './useCheckoutToasts.ts'
import { type DivergenceChoice, usePullRequestDivergenceChoice } from './usePullRequestDivergenceChoice.ts'

export function usePullRequestDivergenceResolution(flow: Pick<PullRequestActionFlow, 'refuse'>): {
  /** Resolves a diverged checkout as the person chooses. Returns null if nothing was changed, after a toast with the reason. */
  resolve: (
    projectId: string,
    pullId: PullRequestId,
    checkout: PullRequestCheckout,
  ) => Promise<DivergenceChoice | null>
} {
  const { chooseAndConfirm } = usePullRequestDivergenceChoice(flow)
  const client = usePullRequestCheckoutSync()
  const sync = usePullRequestCheckoutSyncState()
  const { tell, tellFailure } = useCheckoutToasts()
  const onError = tellFailure('i-lucide-git-pull-request')

  /**
   * Updates the stored state of a checkout without reading it. A force push replaces the commit with which the other checkouts
   * were compared, so their numbers no longer apply.
   */
  function settle(
    projectId: string,
    pullId: PullRequestId,
    path: string,
    { localAhead, remoteAhead = 0 }: { localAhead: number; remoteAhead?: number },
    forcePush?: { headSha: string | null },
  ): void {
    const known = sync.get(projectId, pullId)?.checkouts ?? []
    const checkouts = known.map((checkout): PullRequestCheckout => {
      // Other checkouts keep their counts, but after a force push they are marked as compared with
      // a replaced head.
      if (checkout.path !== path) return forcePush ? { ...checkout, headReplaced: true } : checkout
      // Both marks described the state before this update, so they are dropped from the resolved
      // checkout.
      const { fastForward: _, headReplaced: __, ...rest } = checkout
      return { ...rest, localAhead, remoteAhead }
    })
    const others = checkouts.flatMap(checkout => (checkout.path === path ? [] : checkout.path))
    // Clearing the read time makes the next opening read again despite the reuse period. The
    // listed paths can't be resolved until then, as their counts refer to the old head. Without a
    // force push, the head and read time stay as they are.
    sync.set(projectId, pullId, {
      checkouts,
      ...(forcePush && { headSha: forcePush.headSha, statusReadAtMs: null, staleCheckoutPaths: others }),
    })
  }

  return {
    async resolve(projectId, pullId, shown) {
      const choice = await chooseAndConfirm(projectId, pullId, shown)
      if (!choice) return null
      const { checkout, kind } = choice
      const { localAhead, path } = checkout
      const location = describeCheckoutLocation(checkout)
      const of = { projectId, pullId, checkout: checkoutIdentity(checkout), onError }
      if (kind === 'forcePush') {
        const { expectedHeadSha } = choice
        const result = await client.forcePushCheckout({ ...of, expectedHeadSha, localAhead })
        // The failure has already been reported through onError.
        if (!result) return null
        tell({
          title: 'Force-pushed over the pull request',
          color: 'success',
          text: [
            `${capitalizeFirst(location)} is now the pull request head.`,
            replacedHint(result.previousSha),
          ],
        })
        // The branch and the pull request now have the same head, so both counts become 0;
        // remoteAhead does so by default.
        settle(projectId, pullId, path, { localAhead: 0 }, { headSha: forcePushedHeadSha(result) })
        return kind
      }

      const result = await client.updateCheckout({ ...of, mode: kind, localAhead })
      if (!result) return null
      const { outcome, previousSha } = result
      // The counts moved between the check and the update. Store the new ones, so that the next
      // attempt starts from them.
      if (outcome.kind === 'notFastForward') {
        settle(projectId, pullId, path, outcome)
        return flow.refuse(countChangedMessage(checkout, localAhead, outcome.localAhead)) || null
      }
      if (outcome.kind === 'reset') {
        tell({
          title: 'Reset to the pull request head',
          color: 'success',
          text: [`Discarded ${formatCommitCount(outcome.discarded)} in ${location}.`, undoHint(previousSha)],
        })
        settle(projectId, pullId, path, { localAhead: 0 })
        return kind
      }
      if (outcome.kind === 'updated') {
        const replayed = formatCommitCount(localAhead)
        tell({
          title: 'Rebased onto the pull request',
          color: 'success',
          text: [
            `Replayed ${replayed} on top of ${formatCommitCount(outcome.commits)}.`,
            undoHint(previousSha),
          ],
        })
        // The local commits still exist on top of the new head. With 2 local and 3 remote commits,
        // the result is 2 ahead and 0 behind.
        settle(projectId, pullId, path, { localAhead })
        return kind
      }
      // What remains is a dirty checkout or one that already contains the head. Neither changes
      // the stored counts.
      flow.refuse(
        outcome.kind === 'dirty'
          ? `Commit or stash the changes in ${location} first — untracked files count too, and a plain git stash leaves those where they are.`
          : `${capitalizeFirst(location)} already contains the pull request head, so nothing was moved.`,
      )
      return null
    },
  }
}
