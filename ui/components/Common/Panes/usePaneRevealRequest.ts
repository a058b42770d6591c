import { onMounted, watchEffect } from 'vue'
import { getPaneRevealRequests, type PaneRevealRequest } from '@/store/workspace/panes/pane-reveal.ts'

/**
 * Handles requests to show a certain thing in a pane, such as a line or a message. If `reveal` returns false, the thing isn't
 * loaded yet, and `reveal` is called again later.
 */
export function usePaneRevealRequest({
  state,
  paneId,
  target,
  reveal,
}: {
  state: object
  paneId: () => string
  /** The request's target, or its beginning, as in `run:`. */
  target: string
  reveal: (request: PaneRevealRequest) => boolean
}): void {
  const requests = getPaneRevealRequests(state)
  onMounted(() =>
    watchEffect(
      () => {
        const id = paneId()
        const request = requests.get(id)
        if (!request?.target.startsWith(target) || !reveal(request) || requests.get(id) !== request) return
        requests.delete(id)
        request.onRevealed?.()
      },
      { flush: 'post' },
    ),
  )
}
