import { nextTick, onBeforeUnmount, onMounted } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { state } from '@/store/app/state.ts'
import { getPaneRevealRequests } from '@/store/workspace/panes/pane-reveal.ts'
import { countTurnsBefore } from './turn-positions.ts'
import type { IncrementalTurnRendering } from './useIncrementalTurnRendering.ts'
import type { TranscriptScroll } from './useTranscriptScroll.ts'

interface TranscriptPlace {
  messageId: string
  top: number
}

export function useKeptTranscriptPlace(
  sessionKey: string,
  view: Pick<TranscriptScroll, 'scrollRef' | 'scrollToOffset' | 'showJumpToLatest'> &
    Pick<IncrementalTurnRendering, 'ensureTurnRendered'>,
): void {
  const { ensureTurnRendered, scrollRef, scrollToOffset, showJumpToLatest } = view
  const scope = usePaneScope()
  // Views that are embedded in another pane, such as a preview, exist only for a short time. They don't change the stored
  // position.
  const isOwn = scope !== null && scope.host.kind !== 'embedded'
  const place = useWorkspaceDraft<TranscriptPlace | null>(
    () => (isOwn ? ['transcript-place', sessionKey] : null),
    () => null,
  )
  const topOf = (turn: Element) =>
    turn.getBoundingClientRect().top - scrollRef.value!.getBoundingClientRect().top

  function findPlace(scroller: HTMLElement): TranscriptPlace | null {
    const turns = [...scroller.querySelectorAll<HTMLElement>('[data-context-role]')]
    const edge = scroller.getBoundingClientRect().top
    const turn = turns[countTurnsBefore(turns, ({ bottom }) => bottom <= edge)]
    // Store a position only if the person has scrolled up. A selected text also stops following the answer, but the view is still
    // at its end then.
    return turn && showJumpToLatest.value ? { messageId: turn.dataset.turnId!, top: topOf(turn) } : null
  }
  onBeforeUnmount(() => {
    // Positions can't be measured while the view is hidden.
    if (scrollRef.value?.clientHeight) place.value.value = findPlace(scrollRef.value)
  })
  onMounted(async () => {
    const [wanted, scroller] = [place.value.value, scrollRef.value]
    // If something asked to show a certain place in the thread, that is more important than the stored position.
    if (!wanted || !scroller || getPaneRevealRequests(state).has(scope!.paneId)) return
    // Stop following the end of the thread, or the view would scroll there again.
    scrollToOffset(scroller.scrollTop)
    ensureTurnRendered(wanted.messageId)
    await nextTick()
    const turn = scroller.querySelector(`[data-context-role][data-turn-id="${CSS.escape(wanted.messageId)}"]`)
    if (turn) scrollToOffset(scroller.scrollTop + topOf(turn) - wanted.top)
  })
}
