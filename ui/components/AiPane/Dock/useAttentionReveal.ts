import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Shows what the thread asks to who comes from elsewhere; it stands in sight as soon as it is there. */
export function useAttentionReveal(options: {
  paneId: () => string
  isAsking: () => boolean
  focusPendingInput: () => boolean
}): void {
  const { state } = useVelmora()
  usePaneRevealRequest({
    state,
    paneId: options.paneId,
    target: 'attention',
    reveal: ({ focus }) => options.isAsking() && (!focus || options.focusPendingInput()),
  })
}
