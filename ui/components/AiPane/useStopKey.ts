/*
 * Returns a handler that looks up the session at the key press, so it acts on the thread of that
 * moment.
 */
import { hasPendingInput, isSessionBusy } from '@shared/ai/session-status.ts'
import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Makes the prompt's shortcut for stopping the agent work in the whole pane. */
export function useStopKey(sessionKey: () => string): (event: KeyboardEvent) => void {
  const { state, stopAiSession } = useVelmora()
  return useLocalShortcuts('aiPanePrompt', {
    stopAiGeneration() {
      const session = state.aiSessions[sessionKey()]
      // A session that waits for input counts as at work, so it can be stopped too.
      const isAtWork = !!session && (isSessionBusy(session) || hasPendingInput(session))
      if (isAtWork) void stopAiSession(sessionKey())
      return isAtWork
    },
  })
}
