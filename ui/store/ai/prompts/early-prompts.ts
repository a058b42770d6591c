import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { backendStatusOf } from '@/model/ai/transcript/optimistic-turn.ts'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { isRequestLost } from '@/platform/remote/lost-request.ts'
import type { AiContext } from '../ai-context.ts'
import type { PromptSendOptions } from './prompt-sender.ts'
import { showOptimisticTurn } from './thread-sender.ts'

/** A prompt that was sent before its thread was loaded. */
interface EarlyPrompt {
  threadId: string
  stop: () => void
  /** Resolves once the prompt's turn has begun, or the prompt was stopped. */
  begun: Promise<void>
}

export interface EarlyPrompts {
  /** Returns the session to send a prompt to. Shows the prompt while the session's thread is still being loaded. */
  findSession: (
    key: string,
    displayText: string,
    attachments: AiAttachment[],
    options: PromptSendOptions,
  ) => Promise<PageAiSession | null>
  stopEarlyPrompts: (threadId: string) => void
}

export function createEarlyPrompts({ state, ai, inflight }: AiContext): EarlyPrompts {
  const earlyPrompts = new Set<EarlyPrompt>()

  /**
   * Loads the session's thread, and tries again if that has failed before. An agent could also answer without a thread, but the
   * conversation would be lost with the page.
   */
  async function bringThread(key: string, { threadId }: PageAiSession): Promise<PageAiSession | null> {
    const find = () =>
      state.aiSessions[key] ?? Object.values(state.aiSessions).find(other => other.threadId === threadId)
    await inflight.get(key)?.catch(() => {})
    const session = find()
    if (!session || isAiSessionView(session)) return session ?? null
    if (!ai.ensureWorktreeTarget(key, session)) return null
    const isShown = !!session.optimisticSubmittedTurn
    Object.assign(session, { status: isShown ? 'submitted' : 'ready', error: null, errorRecovery: null })
    try {
      await ai.ensureBackendSessionView(key, session)
      return find() ?? null
    } catch (error) {
      ai.markRecoveryFailed(key, error)
      const now = state.aiSessions[key]
      // After a reconnection the thread is loaded automatically, but the prompt isn't sent again. The error tells the user.
      if (now && isRequestLost(error)) ai.markSendFailed(now, error)
      return null
    }
  }
  /** Shows a prompt in the transcript before it can be sent. Call the returned function to remove it. */
  function showEarlyPrompt(
    session: PageAiSession,
    waiting: Parameters<typeof showOptimisticTurn>[1],
  ): () => void {
    if (session.optimisticSubmittedTurn) return () => {}
    const { userTurnId } = showOptimisticTurn(session, waiting)
    return () => {
      const now = Object.values(state.aiSessions).find(
        ({ optimisticSubmittedTurn: shown }) => shown?.userTurnId === userTurnId,
      )
      if (now?.status === 'submitted')
        Object.assign(now, { status: backendStatusOf(now), turnStartedAtMs: null })
      if (now) now.optimisticSubmittedTurn = null
    }
  }

  return {
    async findSession(key, displayText, attachments, { displaySegments }) {
      if (!state.aiSessions[key]) await ai.hydrateAiSessionView(key)
      const held = state.aiSessions[key]
      if (!held || held.purpose !== 'default') return held ?? null
      const { threadId } = held
      // An earlier prompt may still be waiting although the thread is loaded. This prompt must follow it.
      const earlier = [...earlyPrompts].findLast(other => other.threadId === threadId)
      if (isAiSessionView(held) && !earlier) return held
      const waiting = { displayText, displaySegments, attachments, submittedAtMs: Date.now() }
      const takeBack = showEarlyPrompt(held, waiting)
      let stop = () => {}
      const stopped = new Promise<null>(resolve => (stop = () => resolve(null)))
      const bringInTurn = async () => {
        await earlier?.begun
        return bringThread(key, held)
      }
      const thread = Promise.race([bringInTurn(), stopped])
      const begun = thread.then(() => new Promise<void>(resolve => setTimeout(resolve)))
      const entry: EarlyPrompt = { threadId, stop, begun }
      earlyPrompts.add(entry)
      void begun.then(() => earlyPrompts.delete(entry))
      await thread
      takeBack()
      return thread
    },
    stopEarlyPrompts(threadId) {
      for (const early of earlyPrompts) if (early.threadId === threadId) early.stop()
    },
  }
}
