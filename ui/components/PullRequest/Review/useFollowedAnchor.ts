import { watch } from 'vue'
import type { WorkspaceDraftHandle } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import type { ReviewAnchor } from '@/model/pull-requests/review/review-anchors.ts'

export interface AnchoredDraft {
  anchor: ReviewAnchor | null
  /** The commit to which the anchor's line number refers. */
  headSha?: string | null
}

/**
 * Finds the lines of a comment again in the diff of a newer commit. They are changed if the comment may no longer fit them. Null
 * if that can't be found out.
 */
export type FollowLines = <Lines extends ReviewAnchor>(
  lines: Lines,
  from: string,
  to: string,
) => Promise<{ now: Lines; isChanged: boolean } | null>

/**
 * Moves an unfinished comment with its line when newer commits add or remove lines above, also for commits made while it was
 * closed.
 */
export function useFollowedAnchor<Draft extends AnchoredDraft>(source: {
  draft: Pick<WorkspaceDraftHandle<Draft>, 'value' | 'captureUpdate'>
  headSha: () => string | null
  isPosting: () => boolean
  followLines: FollowLines
}): void {
  const { draft, followLines, headSha, isPosting } = source
  watch(
    () => [draft.value.value.anchor, draft.value.value.headSha, headSha(), isPosting()] as const,
    async ([anchor, from, to, isSent]) => {
      if (!anchor || !to || from === to || isSent) return
      const update = draft.captureUpdate()
      const found = from ? await followLines(anchor, from, to) : null
      update(now =>
        now.anchor === anchor && !isPosting() ? { ...now, headSha: to, anchor: found?.now ?? anchor } : now,
      )
    },
    { immediate: true },
  )
}
