import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { PullRequestViewedFiles } from '@shared/pull-requests/reviews.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { computed, type ComputedRef, watch } from 'vue'
import type { DiffFile } from '@/model/git/diff-types.ts'
import { EMPTY_VIEWED_PATHS, parseViewedFiles } from '@/model/pull-requests/review/review-drafts.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface PullRequestViewedMarks {
  viewedPaths: ComputedRef<ReadonlySet<string>>
  isViewed: (path: string) => boolean
  /** Returns whether the file is marked now, or null if the marks can't be changed because the commit isn't known yet. */
  toggle: (path: string) => boolean | null
  progress: ComputedRef<{ viewed: number; total: number }>
  hasRemote: ComputedRef<boolean>
}

export function usePullRequestViewedMarks(source: {
  pane: () => LayoutLeaf
  headSha: () => string | null
  files: () => readonly DiffFile[]
  /** Whether the forge itself stores which files were viewed. */
  keepsMarks: () => boolean
  /** The marks that the forge has stored; null if they aren't loaded yet or the forge stores none. */
  remote: () => PullRequestViewedFiles | null
  projectId: () => string | null
  pullId: () => PullRequestId | null
  onSyncError: (text: string) => void
}): PullRequestViewedMarks {
  const { files, headSha, keepsMarks, pullId, onSyncError, pane, projectId, remote } = source
  const { setPullRequestViewedFiles } = useVelmora()
  const { setPullRequestFileViewed } = usePullRequests()

  const viewedPaths = computed<ReadonlySet<string>>(() => {
    const known = remote()
    if (known) return new Set(known.viewedPaths)
    const stored = parseViewedFiles(pane().pullRequestViewedFiles)
    return stored && stored.headSha === headSha() ? new Set(stored.paths) : EMPTY_VIEWED_PATHS
  })
  // Also store the forge's marks with the pane, for times when the forge can't be reached.
  watch(
    () => [remote()?.fetchedAtMs, headSha()] as const,
    ([fetchedAt, head]) => {
      if (fetchedAt && head)
        setPullRequestViewedFiles(pane().id, { headSha: head, paths: [...remote()!.viewedPaths] })
    },
    { immediate: true },
  )

  return {
    viewedPaths,
    isViewed: path => viewedPaths.value.has(path),
    toggle(path) {
      const head = headSha()
      if (!head) return null
      const paths = new Set(viewedPaths.value)
      const isViewed = !paths.delete(path)
      if (isViewed) paths.add(path)
      setPullRequestViewedFiles(pane().id, { headSha: head, paths: [...paths] })
      const [project, pull] = [projectId(), pullId()]
      if (keepsMarks() && project && pull !== null)
        setPullRequestFileViewed(project, pull, path, isViewed, head).catch((error: unknown) =>
          onSyncError(toErrorMessage(error)),
        )
      return isViewed
    },
    progress: computed(() => ({
      viewed: files().filter(({ path }) => viewedPaths.value.has(path)).length,
      total: files().length,
    })),
    hasRemote: computed(() => remote() !== null),
  }
}
