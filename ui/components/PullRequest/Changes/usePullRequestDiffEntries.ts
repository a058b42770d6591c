/*
 * Turns a loaded diff and its review data into what the viewer shows: ordered file entries, and
 * summaries of threads, drafts and the open composer by line. Files feed both halves, and the
 * thread half can also be used alone with files from elsewhere. Everything is computed lazily from
 * getters, and results that haven't changed are reused as the same objects, so that updates don't
 * spread to files they don't concern.
 */
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { PullRequestDiff, ReviewThread, ReviewThreadsResult } from '@shared/pull-requests/reviews.ts'
import { computed, type ComputedRef } from 'vue'
import { sortByPathSegments } from '@/model/git/changed-file-tree.ts'
import { type DiffFile, type DiffFileEntry, fileChangeKey } from '@/model/git/diff-types.ts'
import {
  addComposerSummary,
  buildLineThreadSummaries,
  indexFileKeys,
  keepEqualSummaries,
  type LineThreadSummaries,
} from '@/model/pull-requests/review/line-thread-summaries.ts'
import { EMPTY_FILES, EMPTY_THREADS, type ReviewAnchor } from '@/model/pull-requests/review/review-anchors.ts'
import type { ReviewDraftComment } from '@/model/pull-requests/review/review-drafts.ts'
import { listShownThreads } from '@/model/pull-requests/review/thread-actions.ts'

interface ThreadSummariesSource {
  reviewThreads: () => ReviewThreadsResult | null
  drafts: () => readonly ReviewDraftComment[]
  showResolved: () => boolean
  answering: () => ReadonlySet<ForgeItemId>
  composerAnchor: () => ReviewAnchor | null
}
export interface ReviewThreadSummaries {
  threads: ComputedRef<readonly ReviewThread[]>
  threadAnchors: ComputedRef<LineThreadSummaries>
  /** Comments not submitted yet whose files are no longer in the diff. */
  unanchoredDrafts: ComputedRef<readonly ReviewDraftComment[]>
}

export function useReviewThreadSummaries(
  source: ThreadSummariesSource & { files: () => readonly DiffFile[] },
): ReviewThreadSummaries {
  const { answering, composerAnchor, drafts, files, reviewThreads, showResolved } = source
  const threads = computed(() => reviewThreads()?.threads ?? EMPTY_THREADS)
  const shown = computed(() => listShownThreads(threads.value, showResolved(), answering()))
  // Vue passes the previous result as `before`, undefined in the first run, which lets equal
  // summaries be kept.
  const summaries = computed<LineThreadSummaries>(before =>
    keepEqualSummaries(before, buildLineThreadSummaries(files(), shown.value, drafts())),
  )
  // The composer is added in a separate step, so opening or moving it doesn't build the summaries
  // of all threads again.
  return {
    threads,
    threadAnchors: computed(() => addComposerSummary(summaries.value, files(), composerAnchor())),
    unanchoredDrafts: computed(() => {
      // Without drafts, skip indexing the files.
      if (!drafts().length) return []
      const known = indexFileKeys(files())
      return drafts().filter(({ path }) => !known.has(path))
    }),
  }
}

export function usePullRequestDiffEntries(
  source: ThreadSummariesSource & {
    diff: () => PullRequestDiff | null
    fileListMode: () => 'tree' | 'flat'
  },
): ReviewThreadSummaries & {
  files: ComputedRef<readonly DiffFile[]>
  entries: ComputedRef<readonly DiffFileEntry[]>
  omittedFileCount: ComputedRef<number>
} {
  const { diff, fileListMode } = source
  const files = computed<readonly DiffFile[]>(() => diff()?.files ?? EMPTY_FILES)
  const headSha = computed(() => diff()?.headSha)
  return {
    files,
    entries: computed<readonly DiffFileEntry[]>(before => {
      // The flat mode keeps the order of the diff.
      const ordered =
        fileListMode() === 'tree' ? sortByPathSegments(files.value, ({ path }) => path) : files.value
      const known = new Map(before?.map(entry => [entry.key, entry]))
      return ordered.map(file => {
        const key = fileChangeKey(file)
        const old = known.get(key)
        // Return the same object for an unchanged file, so that its text isn't loaded again.
        if (old?.file === file && old.revision === headSha.value) return old
        // A new commit gives a new entry even for the same file object: when the head goes from
        // `a1` to `b2`, the old revision no longer matches.
        return { key, file, revision: headSha.value }
      })
    }),
    omittedFileCount: computed(() => diff()?.omittedFileCount ?? 0),
    ...useReviewThreadSummaries({ ...source, files: () => files.value }),
  }
}
