import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { backendStatusOf } from '@/model/ai/transcript/optimistic-turn.ts'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { isRequestLost } from '@/platform/remote/lost-request.ts'
import type { AiContext } from '../ai-context.ts'
import type { PromptSendOptions } from './prompt-sender.ts'
import { showOptimisticTurn } from './thread-sender.ts'

/** A prompt whose thread is still on its way. */
interface WaitingPrompt {
  threadId: string
  stop: () => void
  /** Settles once its turn has begun, or it isn't sent. */
  begun: Promise<void>
}

export interface WaitingPrompts {
  /** The record to send with. A prompt for a thread that is still on its way shows meanwhile. */
  findSession: (
    key: string,
    displayText: string,
    attachments: AiAttachment[],
    options: PromptSendOptions,
  ) => Promise<PageAiSession | null>
  /** Prompts for a thread that is still on its way are not sent any more. */
  stopWaitingPrompts: (threadId: string) => void
}

export function createWaitingPrompts({ state, ai, inflight }: AiContext): WaitingPrompts {
  const waitingPrompts = new Set<WaitingPrompt>()

  /**
   * The thread of a session that isn't there yet, asked for once more if it didn't come. An agent of the page's own
   * would answer as well, but what it says is gone with the page.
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
      // The thread itself comes as soon as the computer is back, the prompt doesn't.
      if (now && isRequestLost(error)) ai.markSendFailed(now, error)
      return null
    }
  }
  /** Shows a prompt until the returned function is called. */
  function showWaitingPrompt(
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
      // Its thread may be there by now, with an earlier prompt still on its way to it.
      const earlier = [...waitingPrompts].findLast(other => other.threadId === threadId)
      if (isAiSessionView(held) && !earlier) return held
      const waiting = { displayText, displaySegments, attachments, submittedAtMs: Date.now() }
      const takeBack = showWaitingPrompt(held, waiting)
      let stop = () => {}
      const stopped = new Promise<null>(resolve => (stop = () => resolve(null)))
      const bringInTurn = async () => {
        await earlier?.begun
        return bringThread(key, held)
      }
      const thread = Promise.race([bringInTurn(), stopped])
      const begun = thread.then(() => new Promise<void>(resolve => setTimeout(resolve)))
      const entry: WaitingPrompt = { threadId, stop, begun }
      waitingPrompts.add(entry)
      void begun.then(() => waitingPrompts.delete(entry))
      await thread
      takeBack()
      return thread
    },
    stopWaitingPrompts(threadId) {
      for (const waiting of waitingPrompts) if (waiting.threadId === threadId) waiting.stop()
    },
  }
}
