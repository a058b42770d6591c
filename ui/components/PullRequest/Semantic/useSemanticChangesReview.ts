import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import type { SemanticChunk, StoredSemanticGrouping } from '@shared/pull-requests/semantic-grouping.ts'
import { useEventListener } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import type { DiffFile } from '@/model/git/diff-types.ts'
import { addComposerAt, listThreadStops } from '@/model/pull-requests/review/line-thread-summaries.ts'
import { diffSideOf, EMPTY_FILES, type ReviewAnchor } from '@/model/pull-requests/review/review-anchors.ts'
import {
  buildSemanticGroups,
  isNearVisibleRanges,
  listSemanticEntries,
  placeThreads,
  type SemanticGroup,
} from '@/model/pull-requests/semantic/groups.ts'
import { useAutoCollapseViewedFiles } from '../Changes/useAutoCollapseViewedFiles.ts'
import { usePullRequestChangesReview } from '../Changes/usePullRequestChangesReview.ts'
import { useReviewThreadSummaries } from '../Changes/usePullRequestDiffEntries.ts'
import type { PullRequestReviewState } from '../Changes/usePullRequestReviewState.ts'
import { type ReviewDiffViewer, useReviewThreadNavigation } from '../Changes/useReviewThreadNavigation.ts'

export interface GroupedDiffViewer extends ReviewDiffViewer {
  scrollToSeparator: (key: string) => void
  setViewedFileCollapsed: (key: string, collapsed: boolean) => void
}

export function useSemanticChangesReview(source: {
  state: PullRequestReviewState
  shown: () => { stored: StoredSemanticGrouping; chunks: readonly SemanticChunk[] | null } | null
  fileListMode: () => 'tree' | 'flat'
  root: () => HTMLElement | null
  diffArea: () => HTMLElement | null
  viewer: () => GroupedDiffViewer | null
  openGroupList: () => boolean
}) {
  const { diffArea, fileListMode, openGroupList, root, shown, state, viewer } = source
  const { activeThreadId, data, review, showResolved, viewedFiles } = state
  const files = computed<readonly DiffFile[]>(() => data.diff.value?.files ?? EMPTY_FILES)
  const headSha = computed(() => data.diff.value?.headSha ?? null)
  const activeFileKey = ref<string | null>(null)

  const groups = computed(() =>
    buildSemanticGroups({
      files: files.value,
      headSha: headSha.value,
      grouping: shown()?.stored.grouping ?? null,
      chunks: shown()?.chunks ?? null,
      mode: fileListMode(),
    }),
  )
  const entries = computed(() => listSemanticEntries(groups.value))
  const fileEntries = computed(() => groups.value.flatMap(({ viewerEntries }) => viewerEntries))

  const summaries = useReviewThreadSummaries({
    files: () => files.value,
    reviewThreads: () => data.reviewThreads.value,
    drafts: () => review.drafts.value,
    showResolved: () => showResolved.value,
    answering: () => review.actions.openReplyThreadIds.value,
    composerAnchor: () => null,
  })
  const placed = computed(() => placeThreads(fileEntries.value, summaries.threadAnchors.value))
  /** The group in which the comment field was opened. Others may contain the same line, but don't show the field. */
  const composerKey = ref<string | null>(null)
  let pressedKey: string | null = null
  useEventListener(
    diffArea,
    'pointerdown',
    ({ target }) => {
      const row = target instanceof Element && target.closest<HTMLElement>('[data-context-file-key]')
      if (row) pressedKey = row.dataset.contextFileKey!
    },
    { capture: true },
  )
  watch(review.actions.anchor, anchor => anchor && (composerKey.value = pressedKey), { flush: 'sync' })
  function findCommentKey(anchor: ReviewAnchor): string | null {
    const own = fileEntries.value.filter(
      ({ file }) => file.path === anchor.path || file.previousPath === anchor.path,
    )
    const side = diffSideOf(anchor.side)
    const entry =
      own.find(({ key }) => key === composerKey.value) ??
      own.find(({ visibleRanges }) => isNearVisibleRanges(visibleRanges, side, anchor.line)) ??
      own[0]
    return entry?.key ?? null
  }
  const threadAnchors = computed(() => {
    const anchor = review.actions.anchor.value
    const key = anchor && findCommentKey(anchor)
    return key ? addComposerAt(placed.value, key, anchor) : placed.value
  })

  /** Marks a file as viewed, or not, in all groups. Only the entries in `viewerKeys` are collapsed or expanded. */
  function toggleFileViewed(file: DiffFile, viewerKeys?: readonly string[]): void {
    const isViewed = viewedFiles.toggle(file.path)
    if (isViewed === null) return
    const keys =
      viewerKeys ?? fileEntries.value.filter(entry => entry.file.path === file.path).map(({ key }) => key)
    for (const key of keys) viewer()?.setViewedFileCollapsed(key, isViewed)
  }
  function setPathsViewed(entriesToMark: readonly { key: string; file: DiffFile }[], viewed: boolean): void {
    const toMark = new Set(entriesToMark.map(({ file }) => file.path))
    for (const { file, key } of entriesToMark) {
      const isMarked = !toMark.delete(file.path) || viewedFiles.isViewed(file.path) === viewed
      if (isMarked) viewer()?.setViewedFileCollapsed(key, viewed)
      else toggleFileViewed(file, [key])
    }
  }
  const navigation = useReviewThreadNavigation({
    entries: () => fileEntries.value,
    threadAnchors: () => threadAnchors.value,
    activeFileKey,
    activeThreadId,
    viewer,
    toggleViewed: file => toggleFileViewed(file),
  })
  function revealThread(thread: ReviewThread): void {
    const keys = fileEntries.value.map(({ key }) => key)
    const stop = listThreadStops(keys, placed.value).find(({ threadIds }) => threadIds.includes(thread.id))
    if (!stop) return void navigation.revealThread(thread)
    activeThreadId.value = thread.id
    activeFileKey.value = stop.fileKey
    viewer()?.expandThread(thread.id)
    void viewer()?.revealLine(stop.fileKey, stop.side, stop.line)
  }
  useAutoCollapseViewedFiles({
    entries: () => fileEntries.value,
    marks: viewedFiles,
    headSha: () => headSha.value,
    viewer,
  })
  const changes = usePullRequestChangesReview({
    state,
    root,
    diffArea,
    entries: () => fileEntries.value,
    activeFileKey: () => activeFileKey.value,
    threads: () => summaries.threads.value,
    controller: navigation.controller,
    revealThread,
    toggleViewed: file => toggleFileViewed(file),
  })

  const indexOfActive = () =>
    groups.value.findIndex(({ viewerEntries }) =>
      viewerEntries.some(({ key }) => key === activeFileKey.value),
    )
  function selectGroup({ key, viewerEntries }: SemanticGroup): void {
    activeFileKey.value = viewerEntries[0]!.key
    viewer()?.scrollToSeparator(key)
  }
  function stepGroup(step: 1 | -1): boolean {
    const at = indexOfActive()
    const next = at < 0 ? groups.value.at(step > 0 ? 0 : -1) : groups.value[at + step]
    if (next) selectGroup(next)
    return !!next
  }

  return {
    files,
    headSha,
    groups,
    entries,
    activeFileKey,
    threads: summaries.threads,
    unanchoredDrafts: summaries.unanchoredDrafts,
    threadAnchors,
    findCommentKey,
    isPickerOpen: navigation.isPickerOpen,
    jumpTo: navigation.jumpTo,
    revealThread,
    selectGroup,
    selectFile: navigation.selectFile,
    stepGroup,
    toggleFileViewed,
    markGroupViewed({ files: own, viewerEntries }: SemanticGroup): void {
      setPathsViewed(viewerEntries, !own.every(({ path }) => viewedFiles.isViewed(path)))
    },
    setFolderViewed(paths: readonly string[], viewed: boolean): void {
      const known = new Set(paths)
      setPathsViewed(
        fileEntries.value.filter(({ file }) => known.has(file.path)),
        viewed,
      )
    },
    resolveTargetItems: changes.resolveTargetItems,
    toolbarItems: changes.toolbarItems,
    shortcuts: {
      ...changes.shortcuts,
      groups: { nextGroup: () => stepGroup(1), previousGroup: () => stepGroup(-1), openGroupList },
    },
  }
}
export type SemanticChangesReview = ReturnType<typeof useSemanticChangesReview>
