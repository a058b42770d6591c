/*
 * Moves a diff between review threads, files and hunks, and keeps the active file and thread in
 * the refs that the caller passes in. Jumps to a thread's line go through goToStop, which records
 * the time and clears hasLeft; the watcher on the active file sets hasLeft again once the person
 * moves on. The next and previous commands read that flag to decide whether to step from the
 * active thread or from the file now in view.
 */
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { nextTick, type Ref, watch } from 'vue'
import type { PullRequestDiffVerbs } from '@/commands/shortcuts/pull-request-handles.ts'
import { createDiffNavigationActions } from '@/components/Git/useGitDiffPaneHandle.ts'
import type { DiffFile, DiffFileEntry, DiffSide } from '@/model/git/diff-types.ts'
import {
  type LineThreadSummaries,
  listThreadStops,
  type ThreadStop,
} from '@/model/pull-requests/review/line-thread-summaries.ts'
import {
  findThreadFileKey,
  isReorderOnly,
  threadRevealTarget,
} from '@/model/pull-requests/review/review-anchors.ts'

/** After a jump to a thread, the diff may scroll for this time. */
const REVEAL_MS = 600

export interface ReviewDiffViewer {
  focus: () => void
  scrollToFile: (key: string) => void
  revealLine: (key: string, side: DiffSide, line: number) => Promise<void>
  expandThread: (threadId: ForgeItemId) => void
  nextHunk: () => boolean
  previousHunk: () => boolean
  toggleFileCollapsed: (key: string) => void
  setFilesCollapsed: (keys: readonly string[], collapsed: boolean) => boolean
}
export function useReviewThreadNavigation(source: {
  entries: () => readonly DiffFileEntry[]
  threadAnchors: () => LineThreadSummaries
  activeFileKey: Ref<string | null>
  activeThreadId: Ref<ForgeItemId | null>
  viewer: () => ReviewDiffViewer | null
  toggleViewed: (file: DiffFile) => unknown
}): {
  controller: PullRequestDiffVerbs
  isPickerOpen: Ref<boolean>
  selectFile: (key: string) => void
  jumpTo: (file: DiffFile) => unknown
  /** Scrolls to a thread. Returns whether its line was found, only its file, or neither. */
  revealThread: (thread: ReviewThread) => 'line' | 'file' | 'none'
} {
  const { activeFileKey, activeThreadId, entries, threadAnchors, toggleViewed, viewer } = source
  const keys = () => entries().map(({ key }) => key)

  function selectFile(key: string): void {
    activeFileKey.value = key
    viewer()?.scrollToFile(key)
  }
  // With -Infinity the elapsed time is infinite, so a file change before the first jump already
  // counts as leaving.
  let wentAt = -Infinity
  /** Whether the person has scrolled to another file since the last jump. Scrolling by the jump itself doesn't count. */
  let hasLeft = false
  // Once true, the flag stays true until the next goToStop. A file change within 600 ms of a jump
  // leaves it as it was.
  watch(activeFileKey, () => (hasLeft ||= performance.now() - wentAt > REVEAL_MS))
  function goToStop({ fileKey, line, side, threadIds }: ThreadStop): void {
    wentAt = performance.now()
    hasLeft = false
    activeThreadId.value = threadIds[0]!
    activeFileKey.value = fileKey
    viewer()?.expandThread(threadIds[0]!)
    void viewer()?.revealLine(fileKey, side, line)
  }
  // Returns false without moving if there are no stops.
  const goToThread = (step: 1 | -1) => () => {
    const stops = listThreadStops(keys(), threadAnchors())
    if (!stops.length) return false
    const at = stops.findIndex(({ threadIds }) => threadIds.includes(activeThreadId.value!))
    const files = keys()
    const here = files.indexOf(activeFileKey.value!)
    // Going forward, a stop in the current file qualifies; going back, only one in an earlier file
    // does.
    const isAhead = ({ fileKey }: ThreadStop) => (files.indexOf(fileKey) - here) * step >= (step > 0 ? 0 : 1)
    let to = step > 0 ? Math.max(0, stops.findIndex(isAhead)) : stops.findLastIndex(isAhead)
    // Step from the active thread while the person is still there. Do the same if the search found
    // that very stop, or the command would jump to where it already is.
    if (at >= 0 && (!hasLeft || to === at)) to = at + step
    // Wraps at both ends: with 3 stops, 3 % 3 gives the first, and -1 % 3 stays -1, which at()
    // reads as the last.
    goToStop(stops.at(to % stops.length)!)
    return true
  }
  const { actions, picker } = createDiffNavigationActions({
    entries,
    activeKey: () => activeFileKey.value,
    select: ({ key }) => selectFile(key),
    viewer,
  })

  // If the files are only reordered, keep the active one in view.
  watch(
    () => entries().map(({ key }) => key),
    async (now, before) => {
      const key = activeFileKey.value
      if (key === null || !isReorderOnly(now, before)) return
      // Wait until the reordered files are rendered, so that the scroll uses their new positions.
      await nextTick()
      viewer()?.scrollToFile(key)
    },
  )

  return {
    ...picker,
    selectFile,
    revealThread(thread) {
      const target = threadRevealTarget(entries(), thread)
      if (target) {
        goToStop(target)
        return 'line'
      }
      const fileKey = findThreadFileKey(entries(), thread)
      if (fileKey === null) return 'none'
      activeThreadId.value = thread.id
      selectFile(fileKey)
      return 'file'
    },
    controller: {
      ...actions,
      nextThread: goToThread(1),
      previousThread: goToThread(-1),
      toggleViewed() {
        // Without a matching active file, the first one is toggled.
        const entry = entries().find(({ key }) => key === activeFileKey.value) ?? entries()[0]
        if (entry) toggleViewed(entry.file)
        return !!entry
      },
    },
  }
}
