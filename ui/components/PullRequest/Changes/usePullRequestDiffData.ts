import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import type {
  PullRequestDiff,
  PullRequestViewedFiles,
  ReviewThreadsResult,
} from '@shared/pull-requests/reviews.ts'
import { computed, type ComputedRef, ref, watch } from 'vue'
import { pullRequestKey } from '@/model/app/keys.ts'
import type { DiffFile, DiffFileEntry } from '@/model/git/diff-types.ts'
import { pullRequestDiffCacheKey } from '@/store/git/diff-cache.ts'
import { loadDiffTextsCached } from '@/store/git/diff-texts.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { usePullRequestRefreshWithSync } from '../usePullRequestRefreshWithSync.ts'

export interface PullRequestDiffData {
  pullRequest: ComputedRef<PullRequestDetail | null>
  diff: ComputedRef<PullRequestDiff | null>
  /** Why the diff couldn't be loaded. A diff that was loaded before stays visible. */
  diffError: ComputedRef<string | null>
  reviewThreads: ComputedRef<ReviewThreadsResult | null>
  viewedFiles: ComputedRef<PullRequestViewedFiles | null>
  availability: ComputedRef<ForgeAvailability | null>
  loading: ComputedRef<boolean>
  /** Whether the first requests for all data have ended, with or without success. */
  initialLoadSettled: ComputedRef<boolean>
  /** Loads everything again for the person. Also reports what can't be reached, and fast-forwards local checkouts. */
  refresh: () => Promise<void>
  reloadFromForge: () => Promise<void>
  ensureLoaded: () => Promise<void>
  loadFileDiff: (entry: Pick<DiffFileEntry, 'file'>) => Promise<DiffFile | null>
}

export function usePullRequestDiffData(source: {
  projectId: () => string | null
  pullId: () => PullRequestId | null
  enabled: () => boolean
}): PullRequestDiffData {
  const { enabled, pullId, projectId } = source
  const store = usePullRequests()
  const { state } = useVelmora()
  const place = computed<[projectId: string, pullId: PullRequestId] | null>(() => {
    const [project, pull] = [projectId(), pullId()]
    return project && pull !== null ? [project, pull] : null
  })
  const key = computed(() => place.value && pullRequestKey(...place.value))
  const read = <T>(get: (projectId: string, pullId: PullRequestId) => T | null) =>
    computed(() => (place.value ? get(...place.value) : null))

  const pullRequest = read(store.getPullRequest)
  const diff = read(store.getPullRequestDiff)
  const diffError = read(store.getPullRequestDiffError)
  const reviewThreads = read(store.getPullRequestReviewThreads)
  const viewedFiles = read(store.getPullRequestViewedFiles)
  const availability = read(store.getPullRequestAvailability)

  const settledKey = ref<string | null>(null)
  async function load({ forceRefresh = false, isFirst = false } = {}): Promise<void> {
    const [at, begun] = [place.value, key.value]
    if (!at) return
    const loadParts = () =>
      Promise.allSettled([
        store.loadPullRequestDiff(...at, { forceRefresh }),
        store.loadPullRequestReviewThreads(...at, { forceRefresh }),
        store.loadPullRequestViewedFiles(...at, { forceRefresh }),
      ])
    // Load the changes together with the pull request, so that cached ones appear before a slow forge answers.
    const early = isFirst ? loadParts() : null
    await store.loadPullRequest(...at, { forceRefresh }).catch(() => null)
    if (isFirst && (!enabled() || key.value !== begun)) return
    await early
    // If the pull request has a newer commit than the cached changes, these were dropped. Load them again.
    if (!early || (!diff.value && !diffError.value)) await loadParts()
    if (key.value === begun) settledKey.value = begun
  }
  // Data may have changed while the tab was hidden, so it is loaded again when it is shown.
  watch(
    () => (enabled() ? key.value : null),
    shown => shown && void load({ isFirst: true }),
    { immediate: true },
  )
  // Review threads refer to lines of the newest commit, so an older diff would show them at wrong lines.
  watch(
    () => (enabled() && diff.value ? pullRequest.value?.headSha : null),
    head => {
      if (!head || !place.value || !diff.value || head === diff.value.headSha) return
      void store.loadPullRequestDiff(...place.value, { forceRefresh: true })
      // A commit removes the viewed marks of the files that it changes.
      void store.loadPullRequestViewedFiles(...place.value, { forceRefresh: true })
    },
  )
  const { runRefresh } = usePullRequestRefreshWithSync({
    projectId,
    pullId,
    availability: () => availability.value,
    enabled,
  })

  return {
    pullRequest,
    diff,
    diffError,
    reviewThreads,
    viewedFiles,
    availability,
    loading: computed(
      () =>
        key.value !== null &&
        !diff.value &&
        !diffError.value &&
        (state.pullRequests.loadingDiffKeys.has(key.value) || settledKey.value !== key.value),
    ),
    initialLoadSettled: computed(() => key.value !== null && settledKey.value === key.value),
    refresh: () => runRefresh(() => load({ forceRefresh: true })),
    reloadFromForge: () => load({ forceRefresh: true }),
    async ensureLoaded() {
      if (!pullRequest.value || !diff.value || !reviewThreads.value) await load()
    },
    async loadFileDiff({ file }) {
      const [at, head] = [place.value, diff.value?.headSha]
      if (!at || !head) return null
      return await loadDiffTextsCached(pullRequestDiffCacheKey(key.value!, head, file), file, () =>
        store.loadPullRequestFileDiff(...at, file.path, file.previousPath),
      )
    },
  }
}
