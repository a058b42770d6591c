import type { ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import { watch, type WritableComputedRef } from 'vue'
import { captureSent, useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { canSubmitReview, staleDraftsMessage } from '@/model/pull-requests/review/review-drafts.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import type { DraftPath } from '@/store/workspace/drafts/workspace-drafts.ts'
import type { TextUpdate } from '../Threads/upload-targets.ts'
import type { PendingReviewDrafts } from './usePendingReviewDrafts.ts'
import type { PullRequestReviewInput } from './usePullRequestReviewInput.ts'

const SENT: Record<ReviewVerdict, string> = {
  comment: 'Commented on',
  approve: 'Approved',
  requestChanges: 'Requested changes to',
}

export interface ReviewSubmissionControls {
  reviewBody: WritableComputedRef<string>
  submit: (event: ReviewVerdict, body: string) => Promise<boolean>
  /** Submits the review, for a shortcut. Returns whether there was anything to send. */
  submitVerdict: (event: ReviewVerdict) => boolean
  captureReviewBodyUpdate: () => TextUpdate
  captureReviewBodyRestore: () => (change: (text: string) => string) => void
}

export function useReviewSubmission(source: {
  pending: Pick<PendingReviewDrafts, 'drafts' | 'staleDrafts' | 'captureSubmittedBatch'>
  input: Pick<
    PullRequestReviewInput,
    'replyDrafts' | 'settleComment' | 'submitting' | 'submitError' | 'submitReview' | 'reportSubmitError'
  >
  ready: () => boolean
  /** Returns whether commits were added since the last call, so that the person is told of them only once. */
  takeUnreadCommits: () => boolean
  reference: () => string
  summaryPath: () => DraftPath
}): ReviewSubmissionControls {
  const { input, pending, ready, reference, summaryPath, takeUnreadCommits } = source
  const summary = useWorkspaceDraft(summaryPath, () => '')
  const { value: reviewBody } = summary

  // When the person discards or confirms outdated comments, update the error message about them.
  watch(
    () => {
      const stale = input.submitError.value ? pending.staleDrafts.value : []
      return stale.length ? staleDraftsMessage(stale) : null
    },
    (now, before) => {
      if (before && input.submitError.value === before) input.submitError.value = now
    },
  )

  async function submit(event: ReviewVerdict, body: string): Promise<boolean> {
    if (input.submitting.value) return false
    const asked = input.settleComment()
    if (asked && !(await asked)) return false
    const stale = pending.staleDrafts.value
    if (stale.length) {
      // The message about outdated comments also tells of the new commits, so don't report them again.
      takeUnreadCommits()
      input.reportSubmitError(staleDraftsMessage(stale))
      return false
    }
    if (event === 'approve' && takeUnreadCommits()) {
      input.reportSubmitError('New commits came while you were reading. Look at them, then approve again.')
      return false
    }
    const comments = pending.drafts.value.map(draft => ({ ...draft }))
    const finish = pending.captureSubmittedBatch(comments)
    const settleSummary = captureSent(summary)
    const title = `${SENT[event]} ${reference()}`
    const isSent = await input.submitReview(event, body, comments)
    settleSummary(isSent)
    if (isSent) {
      finish()
      // A review without comments or summary would leave no other trace in the pane.
      useToastQueue().add({
        title,
        // Replies to threads aren't part of the review, so mention one that was begun.
        description: input.replyDrafts.value.size
          ? 'The reply that you have begun is not sent yet.'
          : undefined,
        icon: 'i-lucide-git-pull-request',
        color: 'success',
      })
    }
    return isSent
  }
  return {
    reviewBody,
    submit,
    submitVerdict(event) {
      const state = {
        ready: ready(),
        submitting: input.submitting.value,
        body: reviewBody.value,
        pendingCount: pending.drafts.value.length,
      }
      if (!canSubmitReview(event, state)) return false
      void submit(event, reviewBody.value.trim())
      return true
    },
    captureReviewBodyUpdate: summary.captureUpdate,
    captureReviewBodyRestore: summary.captureRestore,
  }
}
