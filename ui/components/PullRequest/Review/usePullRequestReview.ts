import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { ReviewLineComment } from '@shared/pull-requests/reviews.ts'
import { computed, type ComputedRef, ref } from 'vue'
import { pullRequestKey } from '@/model/app/keys.ts'
import { shortPullRequestReference } from '@/model/pull-requests/references.ts'
import {
  asSummary,
  discardedReviewDescription,
  draftCommentKey,
  draftLocation,
  isSameDraft,
  type ReviewDraftComment,
} from '@/model/pull-requests/review/review-drafts.ts'
import { withoutUploadPlaceholders } from '@/model/pull-requests/upload-placeholders.ts'
import { announce } from '@/platform/announcer.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { createUndoToastManager } from '@/store/app/undo-toasts.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { provideUploadTargets } from '../Threads/upload-targets.ts'
import { useFollowedDrafts } from './useFollowedDrafts.ts'
import { type PendingReviewDrafts, usePendingReviewDrafts } from './usePendingReviewDrafts.ts'
import {
  type PullRequestReviewInput,
  type ReviewInputSource,
  usePullRequestReviewInput,
} from './usePullRequestReviewInput.ts'
import { type ReviewSubmissionControls, useReviewSubmission } from './useReviewSubmission.ts'
import { useUnreadCommits } from './useUnreadCommits.ts'

export interface PullRequestReview
  extends
    Pick<PendingReviewDrafts, 'drafts' | 'staleDrafts' | 'discardDraft' | 'reanchorDraft'>,
    Pick<ReviewSubmissionControls, 'reviewBody' | 'submitVerdict'> {
  actions: PullRequestReviewInput
  addToReview: (comment: ReviewLineComment) => void
  /** The pending comment that moves to the next line on which the person presses "+". */
  movedDraft: ComputedRef<ReviewDraftComment | null>
  /** Lets the person choose another place for a pending comment. Null ends that. */
  moveDraft: (draft: ReviewDraftComment | null) => void
  /** Moves a comment that belongs to no line into the review's summary. */
  moveToSummary: (draft: ReviewDraftComment) => void
  /** Opens a draft at its line for editing. The draft keeps its earlier text until the edit is added. */
  editDraft: (draft: ReviewLineComment) => Promise<void>
  discardReview: () => boolean
  submitReview: ReviewSubmissionControls['submit']
}

export function usePullRequestReview(
  source: Omit<ReviewInputSource, 'captureAdd' | 'captureDrop' | 'moveHere'> & {
    pane: () => LayoutLeaf
    /** Whether the forge has answered. Until then, the diff may be an older one from the cache. */
    isLoaded: () => boolean
  },
): PullRequestReview {
  const { headSha, isLoaded, pullId, pane, projectId } = source
  const { state: app } = useVelmora()
  const actions = usePullRequestReviewInput({
    ...source,
    captureAdd: () => pending.captureAdd(),
    captureDrop: draft => pending.captureDrop(draft),
    moveHere(anchor) {
      const { value: draft } = movedDraft
      if (!draft) return false
      pending.captureAdd()({ ...anchor, body: draft.body }, draft)
      announce(`The comment is at ${draftLocation(anchor)} now.`)
      return true
    },
  })
  const subject = () => {
    const id = pullId()
    return id ? pullRequestKey(projectId() ?? '', id) : ''
  }
  const pending = usePendingReviewDrafts({ pane, headSha, pullRequest: subject })
  const movedKey = ref<string | null>(null)
  const movedDraft = computed(
    () => pending.drafts.value.find(draft => draftCommentKey(draft) === movedKey.value) ?? null,
  )
  useFollowedDrafts({
    pending,
    headSha,
    isHeld: draft => {
      const inHand = [actions.corrected.value, movedDraft.value]
      return actions.submitting.value || inHand.some(held => held && isSameDraft(held, draft))
    },
    followLines: actions.followLines,
  })
  const submission = useReviewSubmission({
    pending,
    input: actions,
    ready: () => headSha() !== null,
    takeUnreadCommits: useUnreadCommits({ subject, headSha, isLoaded }),
    reference() {
      const id = pullId()
      return id ? shortPullRequestReference(id) : ''
    },
    summaryPath: () => ['pull-request-review-summary', projectId(), pullId()],
  })
  const { reviewBody, submit, submitVerdict, captureReviewBodyRestore, captureReviewBodyUpdate } = submission
  provideUploadTargets({
    captureComposerUpdate: actions.captureComposerUpdate,
    captureReplyUpdate: actions.captureReplyUpdate,
    captureReviewBodyUpdate,
  })
  const showUndoToast = createUndoToastManager(app, useToastQueue)

  return {
    actions,
    drafts: pending.drafts,
    staleDrafts: pending.staleDrafts,
    discardDraft: pending.discardDraft,
    reanchorDraft: pending.reanchorDraft,
    reviewBody,
    submitReview: submit,
    submitVerdict,
    addToReview(comment) {
      pending.captureAdd()(comment, actions.corrected.value)
      actions.clearAnchor()
      announce('The comment waits for your review.')
    },
    movedDraft,
    moveDraft: draft => (movedKey.value = draft && draftCommentKey(draft)),
    moveToSummary(draft) {
      reviewBody.value = [reviewBody.value.trim(), asSummary(draft)].filter(Boolean).join('\n\n')
      pending.captureDrop(draft)()
      announce('The comment is in the summary of your review now.')
    },
    async editDraft(draft) {
      if ((await actions.settleComment()) === false) return
      const waiting = pending.drafts.value.find(other => isSameDraft(other, draft))
      if (waiting) actions.writeOn(waiting)
    },
    discardReview() {
      const drafts = pending.drafts.value
      if (actions.submitting.value || (!drafts.length && !reviewBody.value.trim())) return false
      const summary = withoutUploadPlaceholders(reviewBody.value)
      const restoreDrafts = pending.discardAllDrafts()
      const restoreBody = captureReviewBodyRestore()
      reviewBody.value = ''
      showUndoToast({
        title: 'Review discarded',
        description: discardedReviewDescription(drafts.length, summary),
        undo() {
          restoreDrafts()
          // If the person has typed a new summary since, put the restored one above it.
          restoreBody(now => [summary, now].filter(text => text.trim()).join('\n\n'))
        },
      })
      return true
    },
  }
}
