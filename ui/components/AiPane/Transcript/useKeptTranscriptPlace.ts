import { nextTick, onBeforeUnmount, onMounted } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { usePaneScope } from '@/components/Workspace/Panes/pane-scope.ts'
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
  // Embedded views are short-lived and don't change the stored position.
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
    // A selection also stops following a long answer, but the view is still at its end then. `showJumpToLatest` tells the
    // difference.
    return turn && showJumpToLatest.value ? { messageId: turn.dataset.turnId!, top: topOf(turn) } : null
  }
  onBeforeUnmount(() => {
    // Positions can't be measured while the view is hidden.
    if (scrollRef.value?.clientHeight) place.value.value = findPlace(scrollRef.value)
  })
  onMounted(async () => {
    const [wanted, scroller] = [place.value.value, scrollRef.value]
    // A pending reveal request wins over the stored position.
    if (!wanted || !scroller || getPaneRevealRequests(state).has(scope!.paneId)) return
    // Unpins the view, or it would scroll to the end again.
    scrollToOffset(scroller.scrollTop, false)
    ensureTurnRendered(wanted.messageId)
    await nextTick()
    const turn = scroller.querySelector(`[data-context-role][data-turn-id="${CSS.escape(wanted.messageId)}"]`)
    if (turn) scrollToOffset(scroller.scrollTop + topOf(turn) - wanted.top, false)
  })
}
