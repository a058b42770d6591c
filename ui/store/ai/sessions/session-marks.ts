/*
 * Looks the session up by its key and then goes one of two ways. For a view the backend is told,
 * while a session of the page's own is changed here and saved as a snapshot. A read mark that
 * fails is merely logged, because nothing depends on it. Reverting files and dismissing a
 * suggestion reject instead, so the caller has to handle that.
 */
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { AiPaneAgent } from '@shared/workspace/pane-binding-factories.ts'
import { createUndoToastManager } from '../../app/undo-toasts.ts'
import type { AiContext } from '../ai-context.ts'
import { preferredAgent } from '../ai-storage.ts'

/** Changes to a thread that don't need its agent: read marks, reverted files and dismissed suggestions. */
export interface SessionMarks {
  clearAiSessionBadge: (key: string) => void
  revertTurnFiles: (key: string, turnId: string) => Promise<void>
  dismissAiNextStep: (key: string, nextStepId: string) => Promise<void>
  getPreferredAiPaneAgent: () => Exclude<AiPaneAgent, string>
}

export function createSessionMarks({ state, ai }: AiContext): SessionMarks {
  const showUndoToast = createUndoToastManager(state, useToastQueue)
  /** Turns whose changes are being reverted, so that a double click reverts them only once. */
  const reverting = new Set<string>()
  function markSeen(threadId: string): void {
    invokeBackend('mark_ai_session_seen', { threadId }).catch((error: unknown) =>
      console.warn('[ai-session] mark seen failed:', error),
    )
  }
  return {
    clearAiSessionBadge(key) {
      const session = state.aiSessions[key]
      if (!session) {
        // A thread that isn't open has no session but may have a summary. The key can be a session
        // key or the thread id itself.
        const summary = state.aiThreadSummaries[threadIdOfSessionKey(key) ?? key]
        if (summary) markSeen(summary.threadId)
        return
      }
      // Removed at once for both kinds, without waiting for the backend.
      session.unreadBadge = null
      if (isAiSessionView(session)) markSeen(session.threadId)
      else ai.flushSnapshot(session)
    },
    async revertTurnFiles(key, turnId) {
      // The second call resolves right away and doesn't wait for the first. The id is added before
      // the first `await`, since a second click could otherwise get past this check.
      if (reverting.has(turnId)) return
      reverting.add(turnId)
      try {
        // Loaded on first use, and within the `try`, so that a failed import releases the turn as
        // well.
        const { undoTurn } = await import('./undo-turn.ts')
        await undoTurn({ state, key, turnId, showUndoToast })
      } catch (error) {
        console.error('[ai-session] revert_turn_files failed:', error)
        throw error
      } finally {
        reverting.delete(turnId)
      }
    },
    async dismissAiNextStep(key, nextStepId) {
      const session = state.aiSessions[key]
      if (isAiSessionView(session))
        await invokeBackend('dismiss_ai_next_step', { threadId: session.threadId, nextStepId })
    },
    getPreferredAiPaneAgent: () => preferredAgent(state.settings),
  }
}
