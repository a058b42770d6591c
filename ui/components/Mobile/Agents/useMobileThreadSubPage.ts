import { useAiPaneRegistry } from '@/commands/shortcuts/ai-pane-handles.ts'
import { showPaneOnMobile } from '@/store/mobile/mobile-navigation.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const TRIES = 40
const TRY_MS = 100

export function useMobileThreadSubPage(): {
  /** Opens the page of a thread. With `answer`, focuses its pending request. Returns false if the thread is unknown. */
  openThreadSubPage: (threadId: string, options?: { answer?: boolean }) => Promise<boolean>
} {
  const store = useVelmora()
  const panes = useAiPaneRegistry()
  return {
    async openThreadSubPage(threadId, { answer = false } = {}) {
      const address = await store.openRailThreadInPane(threadId)
      if (!address) return false
      showPaneOnMobile(address)
      // The pane and its request are rendered later, so focusing is tried several times.
      for (let left = TRIES; answer && left > 0; left--) {
        if (panes.get(address.paneId)?.focusAiPendingInput()) break
        await new Promise(resolve => setTimeout(resolve, TRY_MS))
      }
      return true
    },
  }
}
