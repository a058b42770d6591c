import type { QuestionAnswers } from '@shared/ai/session-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { reactive } from 'vue'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { onceInReach } from '@/store/app/once-in-reach.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface PendingInputHandlers {
  isAnswered: (requestId: string | undefined) => boolean
  handlePermissionResponse: (optionId: string, requestId: string | undefined) => Promise<void>
  handleDismissPermission: (requestId: string | undefined) => Promise<void>
  handlePlanApprove: () => Promise<void>
  handlePlanDismiss: () => Promise<void>
  handleQuestionUpdateAnswers: (answers: QuestionAnswers, requestId: string | undefined) => void
  handleQuestionSubmit: (requestIds: readonly string[]) => Promise<void>
  handleQuestionDismiss: (requestIds: readonly string[]) => Promise<void>
}

export function useAiPendingInputResponders(sessionKey: () => string): PendingInputHandlers {
  const store = useVelmora()
  const toasts = useToastQueue()
  /** Requests whose answer is being sent. Pressing a button again must not send a second answer. */
  const answered = reactive(new Set<string>())

  async function send(
    title: string,
    requestId: string,
    give: (key: string, requestId: string) => Promise<unknown>,
  ): Promise<void> {
    const key = sessionKey()
    const refresh = async () => {
      const session = store.state.aiSessions[key]
      if (session) await store.refreshAiSessionThread(session.threadId)
    }
    try {
      await onceInReach(store.state, () => give(key, requestId), refresh)
    } catch (error) {
      toasts.add({ title, description: toErrorMessage(error), color: 'error' })
    }
    answered.delete(requestId)
  }
  async function answer(
    title: string,
    requestIds: readonly (string | undefined)[],
    give: (key: string, requestId: string) => Promise<unknown>,
  ): Promise<void> {
    const ids = requestIds.filter(id => id !== undefined && !answered.has(id)) as string[]
    for (const id of ids) answered.add(id)
    for (const id of ids) await send(title, id, give)
  }
  function answerPlan(title: string, give: (key: string) => Promise<void>): Promise<void> {
    const planOf = (key: string) => store.state.aiSessions[key]?.pendingPlan?.toolId
    const isAsked = (key: string, id: string) => planOf(key) === id
    return answer(title, [planOf(sessionKey())], async (key, id) => isAsked(key, id) && (await give(key)))
  }

  return {
    isAnswered: requestId => requestId !== undefined && answered.has(requestId),
    handlePermissionResponse: (optionId, requestId) =>
      answer('Could not answer the permission request', [requestId], (key, id) =>
        store.respondPermission(key, optionId, id),
      ),
    handleDismissPermission: requestId =>
      answer('Could not dismiss the permission request', [requestId], store.dismissPermission),
    handlePlanApprove: () => answerPlan('Could not approve the plan', store.approvePlan),
    handlePlanDismiss: () => answerPlan('Could not dismiss the plan', store.dismissPlan),
    handleQuestionUpdateAnswers(answers, requestId) {
      if (requestId) store.updatePendingQuestionAnswers(sessionKey(), answers, requestId)
    },
    handleQuestionSubmit: requestIds =>
      answer('Could not send your answer', requestIds, store.submitAskUserAnswer),
    handleQuestionDismiss: requestIds =>
      answer('Could not dismiss the question', requestIds, store.dismissQuestion),
  }
}
