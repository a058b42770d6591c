import { useAiPaneRegistry } from '@/commands/shortcuts/ai-pane-handles.ts'
import { showPaneOnMobile } from '@/store/mobile/mobile-navigation.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const TRIES = 40
const TRY_MS = 100

/** Opens a thread over the tab that is shown. */
export function useMobileThreadSubPage(): {
  /** False when nothing is known of the thread. With `answer` the keyboard goes to what it asks. */
  openThreadSubPage: (threadId: string, options?: { answer?: boolean }) => Promise<boolean>
} {
  const store = useVelmora()
  const panes = useAiPaneRegistry()
  return {
    async openThreadSubPage(threadId, { answer = false } = {}) {
      const address = await store.openRailThreadInPane(threadId)
      if (!address) return false
      showPaneOnMobile(address)
      // Its pane, and what it asks, come after it was opened.
      for (let left = TRIES; answer && left > 0; left--) {
        if (panes.get(address.paneId)?.focusAiPendingInput()) break
        await new Promise(resolve => setTimeout(resolve, TRY_MS))
      }
      return true
    },
  }
}
