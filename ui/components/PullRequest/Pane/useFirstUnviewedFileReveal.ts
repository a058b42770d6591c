/*
 * Answers a pane's request to show the first file that hasn't been viewed.
 */
import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'

export function useFirstUnviewedFileReveal<Entry extends { path: string }>({
  active,
  entries,
  paneId,
  ready,
  reveal,
  state,
  viewedPaths,
}: {
  state: object
  paneId: () => string
  active: () => boolean
  ready: () => boolean
  entries: () => readonly Entry[]
  viewedPaths: () => { has: (path: string) => boolean }
  reveal: (entry: Entry) => void
}): void {
  usePaneRevealRequest({
    state,
    paneId,
    target: 'firstUnviewedFile',
    reveal() {
      if (!active() || !ready()) return false
      const all = entries()
      const viewed = viewedPaths()
      // If a and b are viewed and c isn't, this picks c. If all are viewed, it picks a, and an
      // empty list reveals nothing.
      const first = all.find(({ path }) => !viewed.has(path)) ?? all[0]
      if (first) reveal(first)
      return true
    },
  })
}
