/*
 * Runs turns for sessions whose transcript and queue live in the page. A new turn goes through
 * `prepare`, which may compact the context and reset the backend session, and then `begin`, which
 * shows the prompt, makes sure that a backend session is started and sends to it. A prompt for a
 * running turn goes through `join` into the page's own queue instead.
 */
import { newMessageId, newQueuedPromptId, newSegmentId } from '@shared/ai/ids.ts'
import { reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { AiContext } from '../ai-context.ts'
import { sessionKeyOf } from '../sessions/held-sessions.ts'
import { attachmentPayload } from './attachment-files.ts'
import { startTurnTiming } from '../turn-timings.ts'
import { askOverBudget } from './budget-check.ts'
import type { PromptSender, Submission } from './prompt-sender.ts'

/** A session without a backend thread restarts with a summary once it has used this share of its context window. */
const AUTO_COMPACT_THRESHOLD = 0.8

/**
 * Adds the user's turn together with an empty, streaming assistant turn for the reply to come.
 */
function appendTurns(session: PageAiSession, sent: Submission): void {
  const { attachments, displayText, displaySegments, submittedAtMs } = sent
  session.turns = [
    ...session.turns,
    {
      id: newMessageId(),
      role: 'user',
      streaming: false,
      mode: session.mode,
      submittedAtMs,
      displaySegments,
      items: [
        { kind: 'text', segment: { id: newSegmentId(), text: displayText, streaming: false } },
        ...attachments.map(attachment => ({ kind: 'attachment' as const, attachment })),
      ],
    },
    { id: newMessageId(), role: 'assistant', streaming: true, items: [] },
  ]
  Object.assign(session, { status: 'submitted', error: null, turnStartedAtMs: submittedAtMs })
  startTurnTiming(session, submittedAtMs)
}

/** Sends prompts to sessions without a backend thread. Their turns and queued prompts exist only in the page. */
export function createOwnSessionSender({
  state,
  ai,
  syncPaneStatusesAround: synced,
}: AiContext): Required<PromptSender> {
  return {
    async prepare(session) {
      const { backendSessionId: sessionId, contextUsedTokens: used, contextSize: size } = session
      // No share can be worked out while the usage is null or the size is null or 0. With a size
      // of 200,000, a usage of 160,000 is exactly 0.8 and compacts, while 159,999 returns here.
      if (!sessionId || used === null || !size || used / size < AUTO_COMPACT_THRESHOLD) return
      try {
        const { compacted, eventId } = await invokeBackend('compact_ai_session_context', { sessionId })
        if (!compacted) return
        if (eventId) {
          session.turns = [...session.turns]
          reduceSessionEvent(session, { kind: 'context-compacted', eventId, source: 'app' })
        }
        ai.resetBackendSession(session)
        // These counts describe the context before it was compacted. If they stayed, the check
        // above could pass again before the next prompt.
        Object.assign(session, { contextUsedTokens: null, contextSize: null })
      } catch (error) {
        // A failed compaction is only logged, so the prompt can still be sent with the context as
        // it is.
        console.warn('[ai-session] context compaction failed:', error)
      }
    },
    async begin(session, sent) {
      // Comes before the first await, so the prompt is visible while the session starts.
      appendTurns(session, sent)
      await ai.ensureBackendSessionStarted(sessionKeyOf(state, session), session)
      // Reads the backend session id when it is called, which is after the start above.
      const send = (more: { budgetOverride?: true }) =>
        invokeBackend('send_ai_prompt', {
          ...more,
          sessionId: session.backendSessionId!,
          prompt: sent.prompt,
          attachments: sent.attachments.map(attachmentPayload),
          recordUserPrompt: true,
          mode: session.mode,
          submittedAtMs: sent.submittedAtMs,
        })
      // Without `interactive`, nobody is asked, and a budget error goes straight to the caller.
      await synced(() => (sent.interactive ? askOverBudget(state, send) : send({})))
    },
    async join(session, { attachments, displaySegments, displayText: text, prompt }, policy) {
      // 'interrupt' is handled like 'steer' here: the prompt goes first in the queue and the agent
      // is stopped.
      const kind = policy === 'queue' ? 'queue' : 'steer'
      // Null means that the agent gets the same text as the transcript shows.
      const modelText = prompt === text ? null : prompt
      const waiting: QueuedPrompt = {
        id: newQueuedPromptId(),
        text,
        displaySegments,
        modelText,
        kind,
        attachments,
      }
      const { queuedPrompts } = session
      session.queuedPrompts = kind === 'steer' ? [waiting, ...queuedPrompts] : [...queuedPrompts, waiting]
      if (kind === 'steer') await ai.stopAiSession(sessionKeyOf(state, session))
      return true
    },
  }
}
