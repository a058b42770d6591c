import type { ReviewLineComment } from '@shared/pull-requests/reviews.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { computed, type ComputedRef } from 'vue'
import {
  draftCommentKey,
  draftLocation,
  isSameDraftLine,
  moveDrafts,
  REVIEW_COMMENTS,
  type ReviewDraftComment,
  sanitizeReviewDrafts,
  type StoredReviewDraft,
} from '@/model/pull-requests/review/review-drafts.ts'
import type { DraftPath } from '@/model/workspace/pane-drafts.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { createUndoToastManager } from '@/store/app/undo-toasts.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'

type Drafts = readonly ReviewDraftComment[]
const isOther = (draft: ReviewDraftComment) => (other: ReviewDraftComment) =>
  draftCommentKey(other) !== draftCommentKey(draft)

/**
 * The comments that wait for their review. Every pane with the pull request shows the same ones, and they stay when it is
 * closed: a review that went without some of them would say something else.
 */
export interface PendingReviewDrafts {
  drafts: ComputedRef<Drafts>
  /** Written at another commit than the one that is shown. */
  staleDrafts: ComputedRef<Drafts>
  submittedFingerprint: ComputedRef<string | null>
  /** To this pull request, whatever the pane shows by then. */
  captureAdd: () => (comment: ReviewLineComment, corrected?: ReviewDraftComment | null) => void
  /** For when it was posted by itself: takes away just that one, whatever the pane shows then. */
  captureDrop: (draft: ReviewDraftComment) => () => void
  discardDraft: (comment: ReviewLineComment) => void
  /** Gives the way back, to beside those that wait by then. */
  discardAllDrafts: () => () => void
  /** The lines are right at the new commit, too. */
  reanchorDraft: (comment: ReviewLineComment) => void
  /** By their keys, to where newer commits moved their lines. */
  moveDrafts: (moves: ReadonlyMap<string, ReviewDraftComment>) => void
  recordSubmission: (fingerprint: string) => void
  /** For when it was sent: takes away just those comments, whatever the pane shows then. */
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

  const shared = useSharedDrafts()
  const pathOf = (owner: string): DraftPath => [REVIEW_COMMENTS, owner]
  /** What an earlier version kept with the pane, for this pull request and others. */
  const keptWithPane = (leaf: LayoutLeaf | undefined) => sanitizeReviewDrafts(leaf?.pullRequestReviewDrafts)
  const isOf = (owner: string) => (draft: StoredReviewDraft) => (draft.pullRequest ?? owner) === owner
  function read(owner: string, leaf: LayoutLeaf | undefined): Drafts {
    const waiting = sanitizeReviewDrafts(shared.get('', pathOf(owner))?.value)
    const older = keptWithPane(leaf)
      .filter(isOf(owner))
      .map(({ pullRequest: _, ...draft }) => draft)
    return [...older.filter(draft => !waiting.some(other => isSameDraftLine(other, draft))), ...waiting]
  }
  /** Changes what waits for this pull request, also when the pane is gone or shows another one by then. */
  function captureChange(): (change: (drafts: Drafts) => Drafts, fingerprint?: string) => void {
    const [paneId, owner] = [pane().id, pullRequest()]
    return (change, fingerprint) => {
      const leaf = findPaneNode(store.state, paneId)?.leaf
      const path = pathOf(owner)
      shared.set({ paneId: '', path, value: [...change(read(owner, leaf))], lifetime: {} })
      const others = keptWithPane(leaf).filter(draft => !isOf(owner)(draft))
      if (leaf)
        store.setPullRequestReviewDrafts(
          paneId,
          others.map(draft => ({ ...draft })),
          fingerprint,
        )
    }
  }
  const drafts = computed<Drafts>(() => read(pullRequest(), pane()))

  return {
    drafts,
    staleDrafts: computed(() => {
      const head = headSha()
      return head ? drafts.value.filter(draft => draft.headSha !== head) : []
    }),
    submittedFingerprint: computed(() => pane().pullRequestReviewSubmittedFingerprint ?? null),
    // One comment waits at a line; what is added there joins it.
    captureAdd() {
      const [change, head] = [captureChange(), headSha()]
      return (comment, corrected) =>
        change(before => {
          const now = corrected ? before.filter(isOther(corrected)) : before
          const texts = now.flatMap(draft => (isSameDraftLine(draft, comment) ? draft.body : []))
          const body = [...new Set([...texts, comment.body])].join('\n\n')
          return [
            ...now.filter(draft => !isSameDraftLine(draft, comment)),
            { ...comment, body, headSha: head ?? comment.headSha ?? null },
          ]
        })
    },
    captureDrop(dropped) {
      const change = captureChange()
      return () => change(now => now.filter(isOther(dropped)))
    },
    discardDraft(comment) {
      const gone = drafts.value.filter(draft => isSameDraftLine(draft, comment))
      if (!gone.length) return
      const change = captureChange()
      change(now => now.filter(draft => !isSameDraftLine(draft, comment)))
      showUndoToast({
        title: 'Comment discarded',
        description: draftLocation(comment),
        undo: () => change(now => [...now, ...gone]),
      })
    },
    discardAllDrafts() {
      const [change, gone] = [captureChange(), drafts.value]
      change(() => [])
      return () => change(now => [...now, ...gone])
    },
    reanchorDraft(comment) {
      const head = headSha()
      if (!head) return
      captureChange()(now =>
        now.map(draft => (isSameDraftLine(draft, comment) ? { ...draft, headSha: head } : draft)),
      )
    },
    moveDrafts: moves => captureChange()(now => moveDrafts(now, moves)),
    recordSubmission: fingerprint => captureChange()(now => now, fingerprint),
    captureSubmittedBatch(fingerprint, comments) {
      const change = captureChange()
      const sent = new Set(comments.map(draftCommentKey))
      return () => change(now => now.filter(draft => !sent.has(draftCommentKey(draft))), fingerprint)
    },
  }
}
