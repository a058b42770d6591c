import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'

/** Scrolls to the merge box when another part of the page requests it. */
export function useMergeBoxReveal({
  active,
  element,
  paneId,
  state,
}: {
  state: object
  paneId: () => string
  /** The conversation tab is visible. */
  active: () => boolean
  element: () => HTMLElement | null
}): void {
  usePaneRevealRequest({
    state,
    paneId,
    target: 'mergeBox',
    reveal() {
      const box = active() ? element() : null
      box?.scrollIntoView({ block: 'nearest' })
      return box !== null
    },
  })
}
