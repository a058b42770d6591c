import { AI_RAIL_KEY } from '@/commands/shortcuts/ai-pane-handles.ts'
import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'
import { threadNeedsInput } from '@/model/explorer/attention-badges.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** When a thread is opened in order to answer its request, focuses that request. */
export function useAttentionReveal(options: {
  /** Empty in the assistant's rail, which isn't a pane. */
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
    // If the request was answered meanwhile, count it as shown. Otherwise the thread's next request would take the focus.
    reveal: ({ focus }) =>
      options.isAsking() ? !focus || options.focusPendingInput() : focus && isAnswered(),
  })
}
