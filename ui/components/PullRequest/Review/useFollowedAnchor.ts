import type { FoundLine } from '@shared/pull-requests/reviews.ts'
import { watch } from 'vue'
import type { WorkspaceDraftHandle } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { isOldSide, type ReviewAnchor } from '@/model/pull-requests/review/review-anchors.ts'

export interface AnchoredDraft {
  anchor: ReviewAnchor | null
  /** The commit to which the anchor's line number refers. */
  headSha?: string | null
}

export type FindLines = (
  path: string,
  from: string,
  to: string,
  lines: number[],
) => Promise<FoundLine[] | null>

/**
 * Moves an unfinished comment with its line when newer commits add or remove lines above, also for commits made while it was
 * closed.
 */
export function useFollowedAnchor<Draft extends AnchoredDraft>(source: {
  draft: Pick<WorkspaceDraftHandle<Draft>, 'value' | 'captureUpdate'>
  headSha: () => string | null
  isPosting: () => boolean
  findLines: FindLines
}): void {
  const { draft, findLines, headSha, isPosting } = source
  watch(
    () => [draft.value.value.anchor, draft.value.value.headSha, headSha(), isPosting()] as const,
    async ([anchor, from, to, isSent]) => {
      if (!anchor || !to || from === to || isSent) return
      const update = draft.captureUpdate()
      const { line, path, side, startLine } = anchor
      // New commits don't move lines of the old side, which belong to the base branch.
      const isMovable = from && !isOldSide(side)
      const found = isMovable ? await findLines(path, from, to, [line, startLine ?? line]) : null
      const [last = line, first = last] = found?.map(at => at.line) ?? []
      const isMoved = last !== line || (startLine !== undefined && first !== startLine)
      const moved = { ...anchor, line: last, ...(startLine !== undefined && { startLine: first }) }
      update(now =>
        now.anchor === anchor && !isPosting()
          ? { ...now, headSha: to, anchor: isMoved ? moved : anchor }
          : now,
      )
    },
    { immediate: true },
  )
}
