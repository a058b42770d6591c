import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'

/** Shows what a merge waits for, when something else on the page asks the pane for it. */
export function useMergeBoxReveal({
  active,
  element,
  paneId,
  state,
}: {
  state: object
  paneId: () => string
  /** The conversation is what the pane shows. */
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
