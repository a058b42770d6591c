import { onMounted, watchEffect } from 'vue'
import { getPaneRevealRequests, type PaneRevealRequest } from '@/store/workspace/panes/pane-reveal.ts'

/** Handles reveal requests for a pane. `reveal` returns false while the target is loading, and is called again later. */
export function usePaneRevealRequest({
  state,
  paneId,
  target,
  reveal,
}: {
  state: object
  paneId: () => string
  target: string
  reveal: (request: PaneRevealRequest) => boolean
}): void {
  const requests = getPaneRevealRequests(state)
  onMounted(() =>
    watchEffect(
      () => {
        const id = paneId()
        const request = requests.get(id)
        if (request?.target !== target || !reveal(request) || requests.get(id) !== request) return
        requests.delete(id)
        request.onRevealed?.()
      },
      { flush: 'post' },
    ),
  )
}
