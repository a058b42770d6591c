/*
 * Starts, pauses, resumes and ends the goal of a thread. Each request goes to the backend, which
 * replies with a session view, and the change counts as successful only once that view has been
 * applied. Failures don't reach the caller as exceptions from these requests: a failed start is
 * marked on the session, while a failed change goes to the app-wide error.
 */
import type { AiAttachment, AiPromptRequest } from '@shared/ai/prompt-records.ts'
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { AiContext } from './ai-context.ts'
import { askOverBudget, askOverBudgetInWords } from './prompts/budget-check.ts'
import type { PromptSendOptions } from './prompts/prompt-sender.ts'
import { keepSentContexts } from './prompts/sent-prompts.ts'
import { attachmentPayload } from './prompts/attachment-files.ts'

export interface ThreadGoals {
  startAiThreadGoal: (
    key: string,
    objective: string,
    attachments?: AiAttachment[],
    options?: Omit<PromptSendOptions, 'recordHistory'>,
  ) => Promise<boolean>
  changeAiThreadGoal: (key: string, goalId: string, verb: 'pause' | 'resume' | 'end') => Promise<boolean>
}

export function createThreadGoals({ state, ai }: AiContext): ThreadGoals {
  /** Starts of goals that failed, by thread. A retry sends the same operation id, so that it can't start a second goal. */
  const operations = new Map<string, { payload: string; operationId: string }>()

  return {
    async startAiThreadGoal(key, objective, attachments = [], options = {}) {
      let session = state.aiSessions[key]
      // The objective is trimmed only for this check. It is sent as it was typed.
      if (!session || !objective.trim() || !ai.ensureWorktreeTarget(key, session)) return false
      try {
        if (!isAiSessionView(session)) {
          const view = await ai.ensureBackendSessionView(key, session)
          // Read again under the key of the thread, because the session from before the call isn't
          // the backend's view. Without a view or a held session, the throw ends in the catch
          // below.
          const held = view && state.aiSessions[aiThreadSessionKey(view.threadId)]
          if (!held) throw new Error('Goal mode requires a backend-owned AI thread')
          session = held
        }
        const { threadId } = session
        const { displayText, historyText, displaySegments, contexts } = options
        keepSentContexts(options)
        const initialPrompt: AiPromptRequest = {
          prompt: objective,
          attachments: attachments.map(attachmentPayload),
          displayText: displayText ?? objective,
          historyText: historyText ?? objective,
          ...(displaySegments && { displaySegments }),
          ...(contexts?.length && { contexts }),
          mode: 'agent',
          recordHistory: true,
        }
        // Covers the whole prompt, so an unchanged retry keeps its operation id, while an edited
        // objective or another attachment gets a new one.
        const payload = JSON.stringify({ objective, initialPrompt })
        const known = operations.get(threadId)
        const operationId = known?.payload === payload ? known.operationId : crypto.randomUUID()
        operations.set(threadId, { payload, operationId })
        const goal = { threadId, operationId, objective, initialPrompt }
        const reply = await askOverBudget(state, more =>
          invokeBackend('start_ai_thread_goal', { ...goal, ...more }),
        )
        if (!ai.applyView(reply)) throw new Error('Goal start returned an invalid session view')
        // Reached only after the reply was applied. After any earlier failure the entry stays for
        // the retry, and after success the same objective can start a new goal.
        operations.delete(threadId)
        return ai.clearResendError(state.aiSessions[aiThreadSessionKey(threadId)])
      } catch (error) {
        // If the session was replaced above, the failure is marked on the replacement.
        return ai.markSendFailed(session, error)
      }
    },
    async changeAiThreadGoal(key, goalId, verb) {
      const threadId = state.aiSessions[key]?.threadId
      if (!threadId) return false
      try {
        const goal = { threadId, goalId }
        const reply =
          verb === 'resume'
            ? await askOverBudgetInWords(state, more =>
                invokeBackend('resume_ai_thread_goal', { ...goal, ...more }),
              )
            : await invokeBackend(`${verb}_ai_thread_goal`, goal)
        if (!ai.applyView(reply)) throw new Error('Goal update returned an invalid session view')
        return true
      } catch (error) {
        state.error = toErrorMessage(error)
        // The change may have failed because the page was out of date, so the view is loaded
        // again. If that request fails too, it is ignored and the first error stays shown.
        await invokeBackend('get_ai_session_view', { threadId }).then(ai.applyView, () => {})
        return false
      }
    },
  }
}
