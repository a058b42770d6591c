import type { ReviewLineComment } from '@shared/pull-requests/reviews.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { computed, type ComputedRef } from 'vue'
import {
  draftCommentKey,
  draftLocation,
  isSameDraftLine,
  type ReviewDraftComment,
  sanitizeReviewDrafts,
} from '@/model/pull-requests/review/review-drafts.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { createUndoToastManager } from '@/store/app/undo-toasts.ts'
import { useVelmora } from '@/store/useVelmora.ts'

type Drafts = readonly ReviewDraftComment[]

/** The comments that wait for their review. They are saved with the pane, so a restart keeps them. */
export interface PendingReviewDrafts {
  drafts: ComputedRef<Drafts>
  /** Written at another commit than the one that is shown. */
  staleDrafts: ComputedRef<Drafts>
  submittedFingerprint: ComputedRef<string | null>
  addDraft: (comment: ReviewLineComment) => void
  discardDraft: (comment: ReviewLineComment) => void
  discardAllDrafts: () => void
  /** Beside those that wait. */
  restoreDrafts: (drafts: Drafts) => void
  /** The lines are right at the new commit, too. */
  reanchorDraft: (comment: ReviewLineComment) => void
  recordSubmission: (fingerprint: string) => void
  /** For when it was sent: takes away just those comments, wherever the pane is then. */
  captureSubmittedBatch: (fingerprint: string, comments: Drafts) => () => void
}

export function usePendingReviewDrafts(source: {
  pane: () => LayoutLeaf
  /** Names it among all that the pane may show. */
  pullRequest: () => string
  headSha: () => string | null
}): PendingReviewDrafts {
  const { headSha, pane, pullRequest } = source
  const store = useVelmora()
  const showUndoToast = createUndoToastManager(store.state, useToastQueue)

  /** Changes what waits for this pull request, also when the pane has moved or shows another one by then. */
  function captureChange(): (change: (drafts: Drafts) => Drafts, fingerprint?: string) => void {
    const [paneId, owner] = [pane().id, pullRequest()]
    return (change, fingerprint) => {
      const leaf = findPaneNode(store.state, paneId)?.leaf
      if (!leaf) return
      const all = sanitizeReviewDrafts(leaf.pullRequestReviewDrafts)
      const isOwn = (draft: (typeof all)[number]) => (draft.pullRequest ?? owner) === owner
      const own = change(all.filter(isOwn).map(({ pullRequest: _, ...draft }) => draft))
      store.setPullRequestReviewDrafts(
        paneId,
        [...all.filter(draft => !isOwn(draft)), ...own.map(draft => ({ ...draft, pullRequest: owner }))].map(
          draft => ({ ...draft }),
        ),
        fingerprint,
      )
    }
  }
  const drafts = computed<Drafts>(() => {
    const owner = pullRequest()
    return sanitizeReviewDrafts(pane().pullRequestReviewDrafts).flatMap(({ pullRequest: of, ...draft }) =>
      (of ?? owner) === owner ? [draft] : [],
    )
  })

  return {
    drafts,
    staleDrafts: computed(() => {
      const head = headSha()
      return head ? drafts.value.filter(draft => draft.headSha !== head) : []
    }),
    submittedFingerprint: computed(() => pane().pullRequestReviewSubmittedFingerprint ?? null),
    addDraft: comment =>
      captureChange()(now => [
        ...now.filter(draft => !isSameDraftLine(draft, comment)),
        { ...comment, headSha: headSha() ?? comment.headSha ?? null },
      ]),
    discardDraft(comment) {
      const gone = drafts.value.filter(draft => isSameDraftLine(draft, comment))
      if (!gone.length) return
      const change = captureChange()
      change(now => now.filter(draft => !isSameDraftLine(draft, comment)))
      showUndoToast({
        title: 'Comment discarded',
        description: draftLocation(comment),
        finalize: () => {},
        undo: () => change(now => [...now, ...gone]),
      })
    },
    discardAllDrafts: () => captureChange()(() => []),
    restoreDrafts: restored => captureChange()(now => [...now, ...restored]),
    reanchorDraft(comment) {
      const head = headSha()
      if (!head) return
      captureChange()(now =>
        now.map(draft => (isSameDraftLine(draft, comment) ? { ...draft, headSha: head } : draft)),
      )
    },
    recordSubmission: fingerprint => captureChange()(now => now, fingerprint),
    captureSubmittedBatch(fingerprint, comments) {
      const change = captureChange()
      const sent = new Set(comments.map(draftCommentKey))
      return () => change(now => now.filter(draft => !sent.has(draftCommentKey(draft))), fingerprint)
    },
  }
}
