/*
 * Sends prompts to threads that the backend keeps, either as a new turn or into the running one.
 * `begin` shows the prompt at once as an optimistic turn, while `join` leaves the transcript alone
 * until the reply. Both build their request with `requestOf` and send it through `deliver`, which
 * finds out after a lost connection whether the prompt arrived. The reply is then applied to the
 * session under its key. A failure in `begin` rejects and is left to the caller, while `join`
 * marks the session and returns false.
 */
import { newMessageId } from '@shared/ai/ids.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { CommandPayload } from '@shared/contract/index.ts'
import { backendStatusOf } from '@/model/ai/transcript/optimistic-turn.ts'
import type { OptimisticSubmittedTurn, PageAiSession } from '@/model/ai/page-session.ts'
import { countSaid } from '@/model/ai/prompt/count-said.ts'
import { chosenSettings } from '@/model/ai/models/pending-settings.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { isRequestLost, isRequestUnsent, LostRequest } from '@/platform/remote/lost-request.ts'
import { onceInReach } from '../../app/once-in-reach.ts'
import type { AiContext } from '../ai-context.ts'
import { sessionKeyOf } from '../sessions/held-sessions.ts'
import { attachmentPayload } from './attachment-files.ts'
import { sendSessionPromptWithBudgetCheck } from './budget-check.ts'
import type { PromptSender, Submission } from './prompt-sender.ts'
import { keepSentContexts } from './sent-prompts.ts'

/** Shows a prompt in the transcript until the backend's turns contain it. */
export function showOptimisticTurn(
  session: PageAiSession,
  {
    attachments,
    displayText,
    displaySegments,
    submittedAtMs,
  }: Pick<Submission, 'attachments' | 'displayText' | 'displaySegments' | 'submittedAtMs'>,
): OptimisticSubmittedTurn {
  // The page makes up the ids of both turns itself. `begin` sends them along, so the prompt can
  // later be recognized in the backend's turns.
  const turn: OptimisticSubmittedTurn = {
    userTurnId: newMessageId(),
    assistantTurnId: newMessageId(),
    displayText,
    displaySegments,
    attachments: attachments.map(file => ({ ...file })),
    mode: chosenSettings(session).mode,
    submittedAtMs,
    turnCountBeforeSubmit: session.turns.length,
    backendStatus: backendStatusOf(session),
  }
  // Any former error disappears here, as the new attempt replaces it.
  Object.assign(session, {
    optimisticSubmittedTurn: turn,
    status: 'submitted',
    error: null,
    turnStartedAtMs: submittedAtMs,
  })
  return turn
}

/**
 * Also stores the contexts shown as pills in the browser, before the request is sent. Optional
 * fields are left out if they are missing, rather than sent as undefined.
 */
function requestOf(session: PageAiSession, sent: Submission): AiPromptRequest {
  keepSentContexts(sent)
  return {
    prompt: sent.prompt,
    attachments: sent.attachments.map(attachmentPayload),
    displayText: sent.displayText,
    historyText: sent.historyText,
    // The prompt's turn uses the mode chosen in the composer, even if the current turn has another one.
    mode: chosenSettings(session).mode,
    ...(sent.contexts?.length && { contexts: sent.contexts }),
    ...(sent.displaySegments && { displaySegments: sent.displaySegments }),
    ...(sent.inPlaceOf && { inPlaceOf: sent.inPlaceOf }),
    ...(sent.nextStepId && { nextStepId: sent.nextStepId }),
  }
}

export function createThreadSender({ state, ai, syncPaneStatusesAround: synced }: AiContext): PromptSender {
  /**
   * Sends a prompt and returns the thread's new view. If the connection is lost before the reply, waits for a new connection and
   * reads whether the prompt has arrived, so that the user doesn't send it twice.
   */
  async function deliver(
    payload: CommandPayload<'send_ai_session_prompt'>,
    mayAsk: boolean | undefined,
    isIn: (view: AiSessionView) => boolean,
  ): Promise<AiSessionView> {
    try {
      return await synced(() => sendSessionPromptWithBudgetCheck(state, payload, mayAsk))
    } catch (error) {
      // Other errors need no check, and neither does a request known to be unsent: it can't have
      // arrived.
      if (!isRequestLost(error) || isRequestUnsent(error)) throw error
      const { threadId } = payload
      const view = await onceInReach(state, () => invokeBackend('get_ai_session_view', { threadId }))
      // If the prompt is in the view, the lost reply doesn't matter, and the view takes its place.
      if (view && isIn(view)) return view
      throw new LostRequest('The computer was out of reach.', true)
    }
  }

  return {
    async begin(session, sent) {
      const shown = showOptimisticTurn(session, sent)
      // Taken before the await, because the session's record may be replaced meanwhile.
      const key = sessionKeyOf(state, session)
      const { threadId } = session
      const { assistantTurnId, userTurnId } = shown
      const request: AiPromptRequest = {
        ...requestOf(session, sent),
        recordHistory: true,
        submittedAtMs: sent.submittedAtMs,
        turnIds: { userTurnId, assistantTurnId },
      }
      // The id of the user turn is an exact proof of arrival, even if the same text was sent
      // before.
      const reply = await deliver({ threadId, request }, sent.interactive, ({ turns }) =>
        turns.some(({ id }) => id === userTurnId),
      )
      ai.applyPromptReply(key, reply, shown)
    },
    async join(session, sent, queuePolicy) {
      const key = sessionKeyOf(state, session)
      const { threadId } = session
      const request: AiPromptRequest = {
        ...requestOf(session, sent),
        queuePolicy,
        recordHistory: sent.recordHistory,
      }
      // A joined prompt has no turn id to look for, so its text is counted. If the thread already
      // contains it once, a count of 2 shows that it arrived, while 1 is just the former prompt.
      const before = countSaid(session, sent.displayText)
      try {
        const reply = await deliver(
          { threadId, request },
          true,
          view => countSaid(view, sent.displayText) > before,
        )
        ai.applyPromptReply(key, reply)
        return ai.clearResendError(state.aiSessions[key])
      } catch (error) {
        // Falls back to the session that was passed in if none is held under the key any more.
        return ai.markSendFailed(state.aiSessions[key] ?? session, error)
      }
    },
  }
}
