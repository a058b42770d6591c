import { AI_RAIL_KEY } from '@/commands/shortcuts/ai-pane-handles.ts'
import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'
import { threadNeedsInput } from '@/model/explorer/attention-badges.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Focuses the thread's request when the thread was opened in order to answer it. */
export function useAttentionReveal(options: {
  /** Empty in the rail. */
  paneId: () => string
  threadId: () => string
  isAsking: () => boolean
  focusPendingInput: () => boolean
}): void {
  const { getAiThreadSummary, state } = useVelmora()
  function isAnswered(): boolean {
    const summary = getAiThreadSummary(options.threadId())
    return !!summary && !threadNeedsInput(summary)
  }
  usePaneRevealRequest({
    state,
    paneId: () => options.paneId() || AI_RAIL_KEY,
    target: 'attention',
    // Complete this also if the request was answered meanwhile, or the next request would take the focus.
    reveal: ({ focus }) =>
      options.isAsking() ? !focus || options.focusPendingInput() : focus && isAnswered(),
  })
}
