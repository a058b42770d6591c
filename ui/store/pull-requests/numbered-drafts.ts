import { type PullRequestId, pullRequestNumber } from '@shared/pull-requests/pull-request-id.ts'
import { numberedPullRequestKey, pullRequestKey } from '@/model/app/keys.ts'
import { REVIEW_COMMENTS } from '@/model/pull-requests/review/review-drafts.ts'
import type { DraftPath } from '@/model/workspace/pane-drafts.ts'
import { state } from '../app/state.ts'
import { useSharedDrafts } from '../workspace/drafts/shared-drafts.ts'

/**
 * Moves unsent texts that an earlier version stored by the pull request's number alone. They belong to the one that the pane was
 * opened for, whose repository the pane names.
 */
export function adoptNumberedDrafts(projectId: string, pullId: PullRequestId): void {
  const drafts = useSharedDrafts()
  const number = pullRequestNumber(pullId)
  const key = pullRequestKey(projectId, pullId)
  for (const { paneId, path, value } of state.paneDrafts) {
    const [kind, owner, about, ...rest] = path
    const isReview = kind === REVIEW_COMMENTS && owner === numberedPullRequestKey(key)
    const isOfIt = String(kind).startsWith('pull-request') && owner === projectId && about === number
    if (!isReview && !isOfIt) continue
    const now: DraftPath = isReview ? [kind, key] : [kind, owner, pullId, ...rest]
    // The person has used the earlier version once more. Its text waits until this one is sent or deleted.
    if (drafts.get(paneId, now)) continue
    drafts.set({ paneId, path: now, value, lifetime: {} })
    drafts.delete(paneId, path)
  }
}
