/*
 * Answers reveal requests for the pane's merge box by scrolling it into view; returns false while
 * the pane is inactive or the element is absent.
 */
import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'

export function useMergeBoxReveal({
  active,
  element,
  paneId,
  state,
}: {
  state: object
  paneId: () => string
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
