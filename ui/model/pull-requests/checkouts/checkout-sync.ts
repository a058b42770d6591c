import type { PullRequestCheckout as CheckoutRecord } from '@shared/pull-requests/checkouts.ts'
import { capitalizeFirst } from '../formatters.ts'
import {
  describeCheckoutPlace,
  describeDivergence,
  formatCommitCount,
  STASH_HINT,
} from './checkout-sync-texts.ts'

/** A local checkout of a pull request and the result of the last fast-forward. */
export interface PullRequestCheckout extends CheckoutRecord {
  fastForward?: 'notAttempted' | 'refused' | 'failed'
  /** A force push from another checkout replaced the head that `localAhead` and `remoteAhead` refer to. */
  headReplaced?: boolean
}

export interface PullRequestCheckoutSyncEntry {
  checkouts: PullRequestCheckout[]
  /** The head commit with which the checkouts were compared; null if they were compared with different ones. */
  headSha: string | null
  syncing: boolean
  /** The checkout that is being resolved; null while all are refreshed. */
  syncingPath: string | null
  statusReadAtMs: number | null
  staleCheckoutPaths: string[]
  /** Notices that the person has closed: the fingerprint of each, by the checkout's path. */
  dismissed: Record<string, string>
  /** Increases with each sync that the person starts, so that answers of earlier reads can be dropped. */
  syncGeneration: number
}
export function emptyCheckoutSyncEntry(): PullRequestCheckoutSyncEntry {
  return {
    checkouts: [],
    headSha: null,
    syncing: false,
    syncingPath: null,
    statusReadAtMs: null,
    staleCheckoutPaths: [],
    dismissed: {},
    syncGeneration: 0,
  }
}

export function canForcePushCheckout({ push }: Pick<PullRequestCheckout, 'push'>): boolean {
  return push === 'upstream' || push === 'fork'
}

/** Identifies the content of a notice. While it stays the same, a closed notice doesn't appear again. */
export function checkoutNoticeFingerprint(checkout: PullRequestCheckout, headSha: string | null): string {
  const dirt = checkout.trackedDirty ? 'tracked' : checkout.dirty ? 'untracked' : 'clean'
  return [
    dirt,
    checkout.localAhead,
    checkout.remoteAhead,
    checkout.fastForward ?? 'none',
    checkout.headReplaced ? 'replaced' : 'live',
    headSha ?? 'none',
  ].join(':')
}

export interface CheckoutNotice {
  title: string
  detail: string
  action: 'none' | 'resolve'
  actionLabel: '' | 'Resolve'
  actionDisabled?: boolean
}

const FAST_FORWARD_DETAILS = {
  notAttempted: 'Refresh to update it.',
  refused:
    'The last refresh was not allowed to move it — check that the pull request branch is still checked out there.',
  failed: 'The last refresh could not run. Refresh again to update it.',
}

export function buildCheckoutNotice({
  checkout,
  authorLogin,
}: {
  checkout: PullRequestCheckout
  authorLogin: string | null
}): CheckoutNotice | null {
  const place = describeCheckoutPlace(checkout)
  const tell = (title: string, detail: string): CheckoutNotice => ({
    title,
    detail,
    action: 'none',
    actionLabel: '',
  })
  const offer = (title: string, detail: string): CheckoutNotice => ({
    title,
    detail,
    action: 'resolve',
    actionLabel: 'Resolve',
  })
  if (checkout.headReplaced)
    return tell(
      `${capitalizeFirst(place)} was measured against a head that is gone.`,
      'A force-push from another checkout of this pull request replaced it. Refresh to see where this one stands.',
    )
  if (!checkout.remoteAhead) return null

  const isOnlyBehind = !checkout.localAhead
  const behind = `The pull request has ${formatCommitCount(checkout.remoteAhead)} ${place} does not.`
  const diverged = describeDivergence(place, checkout, authorLogin)
  const divergedTitle = `${capitalizeFirst(place)} and the pull request have diverged.`
  if (!checkout.branch)
    return tell(
      isOnlyBehind ? behind : diverged,
      'No branch is checked out there, so nothing can be moved — the update and all three resolutions each need one. Check out the pull request branch there first.',
    )
  if (checkout.trackedDirty)
    return isOnlyBehind
      ? tell(
          behind,
          'Stash the uncommitted changes there to update it. Committing them instead leaves it with a commit of its own, which the update can no longer carry.',
        )
      : tell(
          diverged,
          'Commit or stash the uncommitted changes there to choose a resolution; it can no longer be brought up to date on its own.',
        )
  if (checkout.dirty) {
    if (isOnlyBehind)
      return tell(
        behind,
        `Untracked files there are enough to stop the update. ${STASH_HINT} Committing them instead leaves it with a commit of its own, which the update can no longer carry.`,
      )
    return canForcePushCheckout(checkout)
      ? offer(
          divergedTitle,
          `${diverged} Untracked files there rule out the two resolutions that rewrite the working tree, so only the force-push is offered.`,
        )
      : tell(
          diverged,
          `Untracked files there rule out the resolutions that rewrite the working tree, and the force-push that survives them is not offered for this checkout. ${STASH_HINT}`,
        )
  }
  if (!isOnlyBehind) return offer(divergedTitle, diverged)
  return checkout.fastForward ? tell(behind, FAST_FORWARD_DETAILS[checkout.fastForward]) : null
}
