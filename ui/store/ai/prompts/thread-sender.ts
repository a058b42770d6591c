import { newMessageId } from '@shared/ai/ids.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import { until } from '@vueuse/core'
import { backendStatusOf } from '@/model/ai/transcript/optimistic-turn.ts'
import type { OptimisticSubmittedTurn, PageAiSession } from '@/model/ai/page-session.ts'
import { countSaid } from '@/model/ai/prompt/count-said.ts'
import { chosenSettings } from '@/model/ai/models/pending-settings.ts'
import { isRequestLost, isRequestUnsent } from '@/platform/remote/lost-request.ts'
import type { AiContext } from '../ai-context.ts'
import { sessionKeyOf } from '../sessions/held-sessions.ts'
import { attachmentPayload } from '../sessions/session-marks.ts'
import { sendSessionPromptWithBudgetCheck } from './budget-check.ts'
import type { PromptSender, Submission } from './prompt-sender.ts'
import { keepSentContexts } from './sent-prompts.ts'

/** So long is a connection waited for that was lost while something was sent. */
const BACK_MS = 60_000

/** Shows a prompt until the backend's turns hold it. */
export function showOptimisticTurn(
  session: PageAiSession,
  {
    attachments,
    displayText,
    displaySegments,
    submittedAtMs,
  }: Pick<Submission, 'attachments' | 'displayText' | 'displaySegments' | 'submittedAtMs'>,
): OptimisticSubmittedTurn {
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
  Object.assign(session, {
    optimisticSubmittedTurn: turn,
    status: 'submitted',
    error: null,
    turnStartedAtMs: submittedAtMs,
  })
  return turn
}

/** The fields that both an immediate prompt and one that joins a running turn have. */
function requestOf(session: PageAiSession, sent: Submission): AiPromptRequest {
  keepSentContexts(sent)
  return {
    prompt: sent.prompt,
    attachments: sent.attachments.map(attachmentPayload),
    displayText: sent.displayText,
    historyText: sent.historyText,
    // It begins a turn, for which this was chosen.
    mode: chosenSettings(session).mode,
    ...(sent.contexts?.length && { contexts: sent.contexts }),
    ...(sent.displaySegments && { displaySegments: sent.displaySegments }),
    ...(sent.inPlaceOf && { inPlaceOf: sent.inPlaceOf }),
  }
}

/** Sends to threads, which the backend keeps. */
export function createThreadSender({ state, ai, syncPaneStatusesAround: synced }: AiContext): PromptSender {
  /** A phone that loses its connection doesn't hear that its prompt has come, and must not send it twice. */
  async function hasArrived(
    error: unknown,
    { threadId }: PageAiSession,
    isIn: (session: PageAiSession) => boolean,
  ): Promise<boolean> {
    if (!isRequestLost(error) || isRequestUnsent(error)) return false
    await until(() => state.backendHealth.status).toBe('ready', { timeout: BACK_MS })
    if (state.backendHealth.status !== 'ready') return false
    await ai.refreshAiSessionThread(threadId)
    const now = Object.values(state.aiSessions).find(session => session.threadId === threadId)
    return !!now && isIn(now)
  }

  return {
    async begin(session, sent) {
      const shown = showOptimisticTurn(session, sent)
      const key = sessionKeyOf(state, session)
      const { threadId } = session
      const { assistantTurnId, userTurnId } = shown
      const request: AiPromptRequest = {
        ...requestOf(session, sent),
        recordHistory: true,
        submittedAtMs: sent.submittedAtMs,
        turnIds: { userTurnId, assistantTurnId },
      }
      try {
        const reply = await synced(() =>
          sendSessionPromptWithBudgetCheck(state, { threadId, request }, sent.interactive),
        )
        ai.applyPromptReply(key, reply, shown)
      } catch (error) {
        const isIn = ({ turns }: PageAiSession) => turns.some(({ id }) => id === userTurnId)
        if (!(await hasArrived(error, session, isIn))) throw error
      }
    },
    async join(session, sent, queuePolicy) {
      const key = sessionKeyOf(state, session)
      const { threadId } = session
      const request: AiPromptRequest = {
        ...requestOf(session, sent),
        queuePolicy,
        recordHistory: sent.recordHistory,
      }
      const before = countSaid(session, sent.displayText)
      try {
        const reply = await synced(() =>
          sendSessionPromptWithBudgetCheck(state, { threadId, request }, queuePolicy !== 'queue'),
        )
        ai.applyPromptReply(key, reply)
        return ai.clearResendError(state.aiSessions[key])
      } catch (error) {
        const isIn = (now: PageAiSession) => countSaid(now, sent.displayText) > before
        if (await hasArrived(error, session, isIn)) return true
        return ai.markSendFailed(state.aiSessions[key] ?? session, error)
      }
    },
  }
}
