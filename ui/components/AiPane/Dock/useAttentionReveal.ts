import { AI_RAIL_KEY } from '@/commands/shortcuts/ai-pane-handles.ts'
import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'
import { threadNeedsInput } from '@/model/explorer/attention-badges.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Gives the focus to what the thread asks once that is drawn, for somebody who opened the thread to answer it. */
export function useAttentionReveal(options: {
  /** Empty for the thread beside the panes. */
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
    // Left open, the wish would give the focus to whatever is asked next.
    reveal: ({ focus }) =>
      options.isAsking() ? !focus || options.focusPendingInput() : focus && isAnswered(),
  })
}
