import { nextTick, shallowRef } from 'vue'
import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { state } from '@/store/app/state.ts'
import type { PaneRevealRequest } from '@/store/workspace/panes/pane-reveal.ts'
import type { FileChangeExpansion } from '../Context/useFileChangeExpansion.ts'

/** For who comes to read what an agent has just finished: the end of the answer, with all changed lines in sight. */
export function useLastTurnReveal(options: {
  paneId: () => string
  messages: () => readonly UiMessage[]
  /** What scrolls. */
  viewport: () => Element | null | undefined
  expansion: FileChangeExpansion
}): void {
  const { expansion, messages, paneId, viewport } = options
  const seen = new WeakSet<PaneRevealRequest>()
  const ready = shallowRef<PaneRevealRequest>()
  usePaneRevealRequest({
    state,
    paneId,
    target: 'lastTurn',
    reveal(request) {
      const scroller = viewport()
      const answer = messages().findLast(({ role }) => role === 'assistant')
      if (!scroller || !answer) return false
      if (ready.value === request) {
        scroller.scrollTop = scroller.scrollHeight
        return true
      }
      if (seen.has(request)) return false
      seen.add(request)
      const paths = answer.metadata.fileChanges?.fileList.map(({ path }) => path) ?? []
      // Its height counts only once it is drawn.
      void nextTick(async () => {
        expansion.setExpanded(answer.id, paths, true)
        await nextTick()
        ready.value = request
      })
      return false
    },
  })
}
