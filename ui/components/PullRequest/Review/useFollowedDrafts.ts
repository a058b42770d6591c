import { watch } from 'vue'
import { draftCommentKey, type ReviewDraftComment } from '@/model/pull-requests/review/review-drafts.ts'
import type { FollowLines } from './useFollowedAnchor.ts'
import type { PendingReviewDrafts } from './usePendingReviewDrafts.ts'

/**
 * Moves pending comments with their lines when newer commits add or remove lines above. If the lines themselves were changed, the
 * comment moves, too, but the person has to confirm it.
 */
export function useFollowedDrafts(source: {
  pending: Pick<PendingReviewDrafts, 'staleDrafts' | 'moveDrafts'>
  headSha: () => string | null
  /** Whether a draft is being edited or submitted. It must not move, because it is identified by its line meanwhile. */
  isHeld: (draft: ReviewDraftComment) => boolean
  followLines: FollowLines
}): void {
  const { followLines, headSha, isHeld, pending } = source
  const listMovable = () =>
    pending.staleDrafts.value.filter(draft => draft.headSha && draft.headSha !== headSha() && !isHeld(draft))
  async function findNow(draft: ReviewDraftComment, to: string): Promise<ReviewDraftComment | null> {
    const found = await followLines(draft, draft.headSha!, to)
    return found && { ...found.now, headSha: to, ...(found.isChanged && { isOvertaken: true }) }
  }
  async function follow(drafts: readonly ReviewDraftComment[], to: string): Promise<void> {
    const found = await Promise.all(
      drafts.map(async draft => [draftCommentKey(draft), await findNow(draft, to)] as const),
    )
    if (headSha() !== to) return
    // Check again, because the person may have opened a draft while the lines were searched.
    const keys = new Set(listMovable().map(draftCommentKey))
    const moves = found.flatMap(([key, now]) => (now && keys.has(key) ? [[key, now] as const] : []))
    if (moves.length) pending.moveDrafts(new Map(moves))
  }
  watch(
    () => [headSha(), ...listMovable().map(draftCommentKey)].join('\n'),
    () => {
      const to = headSha()
      if (to) void follow(listMovable(), to)
    },
    { immediate: true },
  )
}
