import type { ReviewLineComment } from '@shared/pull-requests/reviews.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { computed, type ComputedRef } from 'vue'
import {
  draftCommentKey,
  draftLocation,
  isSameDraft,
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

/** Comments of an unsubmitted review. All panes with the pull request share them, so that no pane submits only a part. */
export interface PendingReviewDrafts {
  drafts: ComputedRef<Drafts>
  /** Drafts written for another commit than the shown one, or about lines that were changed since. */
  staleDrafts: ComputedRef<Drafts>
  /** Returns a function that adds a comment to this pull request, even if the pane shows another one by then. */
  captureAdd: () => (comment: ReviewLineComment, corrected?: ReviewDraftComment | null) => void
  /** Returns a function that removes this draft. It is called when the comment was posted on its own. */
  captureDrop: (draft: ReviewDraftComment) => () => void
  discardDraft: (comment: ReviewLineComment) => void
  /** Discards all drafts. Returns a function that restores them, and keeps those added since. */
  discardAllDrafts: () => () => void
  /** Confirms that the draft's lines are still right at the new commit. */
  reanchorDraft: (comment: ReviewLineComment) => void
  /** Replaces drafts whose lines were moved by new commits. `moves` has the new drafts by the key of the old ones. */
  moveDrafts: (moves: ReadonlyMap<string, ReviewDraftComment>) => void
  /** Returns a function that removes exactly these comments. It is called when they were submitted. */
  captureSubmittedBatch: (comments: Drafts) => () => void
}

export function usePendingReviewDrafts(source: {
  pane: () => LayoutLeaf
  /** Identifies the pull request, since the pane may show different ones. */
  pullRequest: () => string
  headSha: () => string | null
}): PendingReviewDrafts {
  const { headSha, pane, pullRequest } = source
  const store = useVelmora()
  const showUndoToast = createUndoToastManager(store.state, useToastQueue)

  const shared = useSharedDrafts()
  const pathOf = (owner: string): DraftPath => [REVIEW_COMMENTS, owner]
  /** Reads the drafts that an earlier version of the app stored with the pane. They may belong to several pull requests. */
  const keptWithPane = (leaf: LayoutLeaf | undefined) => sanitizeReviewDrafts(leaf?.pullRequestReviewDrafts)
  // Drafts of that version name the project and the number, without the repository.
  const isOf = (owner: string) => (draft: StoredReviewDraft) =>
    [undefined, owner, owner.replace(/#.*#/, '#')].includes(draft.pullRequest)
  function read(owner: string, leaf: LayoutLeaf | undefined): Drafts {
    const waiting = sanitizeReviewDrafts(shared.get('', pathOf(owner))?.value)
    const older = keptWithPane(leaf)
      .filter(isOf(owner))
      .map(({ pullRequest: _, ...draft }) => draft)
    return [...older.filter(draft => !waiting.some(other => isSameDraftLine(other, draft))), ...waiting]
  }
  /** Returns a function that changes the drafts of this pull request, even if the pane is gone or shows another one by then. */
  function captureChange(): (change: (drafts: Drafts) => Drafts) => void {
    const [paneId, owner] = [pane().id, pullRequest()]
    return change => {
      const leaf = findPaneNode(store.state, paneId)?.leaf
      const path = pathOf(owner)
      shared.set({ paneId: '', path, value: [...change(read(owner, leaf))], lifetime: {} })
      const others = keptWithPane(leaf).filter(draft => !isOf(owner)(draft))
      if (leaf)
        store.setPullRequestReviewDrafts(
          paneId,
          others.map(draft => ({ ...draft })),
        )
    }
  }
  const drafts = computed<Drafts>(() => read(pullRequest(), pane()))

  return {
    drafts,
    staleDrafts: computed(() => {
      const head = headSha()
      return head ? drafts.value.filter(draft => draft.headSha !== head || draft.isOvertaken) : []
    }),
    // A line has only one draft. A further comment on the line is added to its text.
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
      const removed = drafts.value.filter(draft => isSameDraft(draft, comment))
      if (!removed.length) return
      const change = captureChange()
      change(now => now.filter(draft => !isSameDraft(draft, comment)))
      showUndoToast({
        title: 'Comment discarded',
        description: draftLocation(comment),
        undo: () => change(now => [...now, ...removed]),
      })
    },
    discardAllDrafts() {
      const [change, removed] = [captureChange(), drafts.value]
      change(() => [])
      return () => change(now => [...now, ...removed])
    },
    reanchorDraft(comment) {
      const head = headSha()
      if (!head) return
      captureChange()(now =>
        now.map(draft => {
          const { isOvertaken: _, ...confirmed } = draft
          return isSameDraft(draft, comment) ? { ...confirmed, headSha: head } : draft
        }),
      )
    },
    moveDrafts: moves => captureChange()(now => moveDrafts(now, moves)),
    captureSubmittedBatch(comments) {
      const change = captureChange()
      const sent = new Set(comments.map(draftCommentKey))
      return () => change(now => now.filter(draft => !sent.has(draftCommentKey(draft))))
    },
  }
}
