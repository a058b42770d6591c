import { nextTick, shallowRef } from 'vue'
import { usePaneRevealRequest } from '@/components/Common/Panes/usePaneRevealRequest.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { state } from '@/store/app/state.ts'
import type { PaneRevealRequest } from '@/store/workspace/panes/pane-reveal.ts'
import type { FileChangeExpansion } from '../Context/useFileChangeExpansion.ts'

/** Handles requests to reveal the last turn: expands its changed files and scrolls to the end. */
export function useLastTurnReveal(options: {
  paneId: () => string
  messages: () => readonly UiMessage[]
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
      // Expand the changed files first. Their height is known only after they were rendered.
      void nextTick(async () => {
        expansion.setExpanded(answer.id, paths, true)
        await nextTick()
        ready.value = request
      })
      return false
    },
  })
}
