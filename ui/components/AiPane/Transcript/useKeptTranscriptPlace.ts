import { nextTick, onBeforeUnmount, onMounted } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { usePaneScope } from '@/components/Workspace/Panes/pane-scope.ts'
import { state } from '@/store/app/state.ts'
import { getPaneRevealRequests } from '@/store/workspace/panes/pane-reveal.ts'
import { countTurnsBefore } from './turn-positions.ts'
import type { IncrementalTurnRendering } from './useIncrementalTurnRendering.ts'
import type { TranscriptScroll } from './useTranscriptScroll.ts'

/** A message, and how far below the upper edge it begins. */
interface TranscriptPlace {
  messageId: string
  top: number
}

/** Who had scrolled up in a thread and comes back reads on there, though the pane showed another thread meanwhile. */
export function useKeptTranscriptPlace(
  sessionKey: string,
  view: Pick<TranscriptScroll, 'scrollRef' | 'scrollToOffset' | 'showJumpToLatest'> &
    Pick<IncrementalTurnRendering, 'ensureTurnRendered'>,
): void {
  const { ensureTurnRendered, scrollRef, scrollToOffset, showJumpToLatest } = view
  const scope = usePaneScope()
  // A view that shows the thread for a moment leaves the place as it was.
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
    // At its end a long answer isn't followed once something is selected, but they are still there.
    return turn && showJumpToLatest.value ? { messageId: turn.dataset.turnId!, top: topOf(turn) } : null
  }
  onBeforeUnmount(() => {
    // Where it can't be seen nothing has a place.
    if (scrollRef.value?.clientHeight) place.value.value = findPlace(scrollRef.value)
  })
  onMounted(async () => {
    const [wanted, scroller] = [place.value.value, scrollRef.value]
    // What the pane was opened for comes first.
    if (!wanted || !scroller || getPaneRevealRequests(state).has(scope!.paneId)) return
    // From now on nothing leads to the end by itself.
    scrollToOffset(scroller.scrollTop, false)
    ensureTurnRendered(wanted.messageId)
    await nextTick()
    const turn = scroller.querySelector(`[data-context-role][data-turn-id="${CSS.escape(wanted.messageId)}"]`)
    if (turn) scrollToOffset(scroller.scrollTop + topOf(turn) - wanted.top, false)
  })
}
