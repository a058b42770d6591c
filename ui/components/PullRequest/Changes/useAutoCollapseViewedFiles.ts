/*
 * Watches the diff entries, viewed marks, head commit and viewer together, and tells the viewer
 * which file keys to collapse or expand. Paths to collapse are taken when a viewer or commit first
 * appears, and once more when remote marks first arrive; marks added later don't collapse anything
 * here.
 */
import { watch } from 'vue'
import type { DiffFileEntry } from '@/model/git/diff-types.ts'
import type { PullRequestViewedMarks } from './usePullRequestViewedMarks.ts'

/**
 * Collapses viewed files, each only once: a file that the person expands again stays expanded. A file that is no longer marked as
 * viewed, as after a new commit, is expanded.
 */
export function useAutoCollapseViewedFiles(source: {
  entries: () => readonly DiffFileEntry[]
  marks: Pick<PullRequestViewedMarks, 'viewedPaths' | 'hasRemote'>
  headSha: () => string | null
  viewer: () => { setFilesCollapsed: (keys: readonly string[], collapsed: boolean) => unknown } | null
}): void {
  const { entries, headSha, marks, viewer } = source
  let shown: { viewer: unknown; headSha: string | null; hadRemote: boolean } | null = null
  let wanted = new Set<string>()
  let closed = new Set<string>()
  let marked: ReadonlySet<string> = new Set()

  watch(
    [entries, marks.viewedPaths, marks.hasRemote, headSha, viewer] as const,
    ([files, viewedPaths, hasRemote, head, target]) => {
      if (!shown || shown.viewer !== target || shown.headSha !== head) {
        shown = { viewer: target, headSha: head, hadRemote: hasRemote }
        closed = new Set()
        wanted = new Set(viewedPaths)
      } else if (hasRemote && !shown.hadRemote) {
        shown.hadRemote = true
        wanted = new Set([...wanted, ...viewedPaths])
      }
      // Without a viewer or commit, `marked` stays as it was, so marks lost meanwhile are still
      // noticed in the next full run.
      if (!target || !head) return
      const lost = files.filter(({ file }) => marked.has(file.path) && !viewedPaths.has(file.path))
      marked = viewedPaths
      for (const { file } of lost) wanted.delete(file.path)
      if (lost.length)
        target.setFilesCollapsed(
          lost.map(({ key }) => key),
          false,
        )
      const due = files.filter(({ key, file }) => wanted.has(file.path) && !closed.has(key))
      if (!due.length) return
      // Remember the keys, so that a later run skips them: if `a.ts` was collapsed and then
      // expanded by hand, new entries don't collapse it again.
      for (const { key } of due) closed.add(key)
      target.setFilesCollapsed(
        due.map(({ key }) => key),
        true,
      )
    },
    { immediate: true, flush: 'post' },
  )
}
