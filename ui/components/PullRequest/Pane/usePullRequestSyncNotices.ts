/*
 * Derives the notices about a pull request's local checkouts from the shared sync state, along
 * with one text that joins them for an announcement. Both are computed, so they follow the state
 * without any call to refresh them. Without a project, a pull request or an entry in the state,
 * both are empty.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { computed, type ComputedRef } from 'vue'
import {
  buildCheckoutNotice,
  type CheckoutNotice,
  checkoutNoticeFingerprint,
  type PullRequestCheckout,
} from '@/model/pull-requests/checkouts/checkout-sync.ts'
import {
  usePullRequestCheckoutSync,
  usePullRequestCheckoutSyncState,
} from '@/store/pull-requests/checkout-sync.ts'

export interface PullRequestSyncNoticeItem {
  checkout: PullRequestCheckout
  copy: CheckoutNotice
  busy: boolean
}

export function usePullRequestSyncNotices(source: {
  projectId: () => string | null
  pullId: () => PullRequestId | null
}): { notices: ComputedRef<PullRequestSyncNoticeItem[]>; announcement: ComputedRef<string> } {
  const sync = usePullRequestCheckoutSyncState()
  const { pullRequestAuthor } = usePullRequestCheckoutSync()
  const notices = computed((): PullRequestSyncNoticeItem[] => {
    const [projectId, pullId] = [source.projectId(), source.pullId()]
    const entry = projectId && pullId ? sync.get(projectId, pullId) : null
    if (!entry) return []
    const { checkouts, dismissed, headSha, staleCheckoutPaths, syncing, syncingPath } = entry
    const authorLogin = pullRequestAuthor(projectId!, pullId!)
    return checkouts.flatMap(checkout => {
      const { path } = checkout
      const copy = buildCheckoutNotice({ checkout, authorLogin })
      // A dismissal counts only while the fingerprint stored for the path equals the current one.
      // Once the fingerprint differs, the notice returns.
      if (!copy || dismissed[path] === checkoutNoticeFingerprint(checkout, headSha)) return []
      // While syncing, a null syncingPath makes every checkout busy. If it is /a instead, /a is
      // busy, and /b isn't but has its action disabled.
      const busy = syncing && (syncingPath === null || syncingPath === path)
      const waits = (syncing && !busy) || staleCheckoutPaths.includes(path)
      const actionDisabled = copy.action !== 'none' && waits
      return [{ checkout, busy, copy: { ...copy, ...(actionDisabled && { actionDisabled }) } }]
    })
  })
  return {
    notices,
    announcement: computed(() => notices.value.map(({ copy }) => `${copy.title} ${copy.detail}`).join(' ')),
  }
}
