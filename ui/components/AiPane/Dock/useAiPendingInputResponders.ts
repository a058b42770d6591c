import { pendingQuestionKey } from '@shared/ai/questions.ts'
import type { QuestionAnswers } from '@shared/ai/session-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, ref, watch } from 'vue'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { onceInReach } from '@/store/app/once-in-reach.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface PendingInputHandlers {
  permissionResponsePending: ComputedRef<boolean>
  planResponsePending: ComputedRef<boolean>
  handlePermissionResponse: (optionId: string, requestId: string | undefined) => Promise<void>
  handleDismissPermission: (requestId: string | undefined) => Promise<void>
  handlePlanApprove: () => Promise<void>
  handlePlanDismiss: () => Promise<void>
  handleQuestionUpdateAnswers: (answers: QuestionAnswers, requestId: string | undefined) => void
  handleQuestionSubmit: (requestIds: readonly string[]) => Promise<void>
  handleQuestionDismiss: (requestIds: readonly string[]) => Promise<void>
}

/** Sends a person's answers to the agent, and says which one didn't arrive: it can be given again. */
export function useAiPendingInputResponders(sessionKey: () => string): PendingInputHandlers {
  const store = useVelmora()
  const toasts = useToastQueue()
  const answering = ref<string | null>(null)
  /** It stands there for another moment. */
  let answered: string | null = null
  const isPlanAnswered = ref(false)
  /** Questions whose answers are under way: a second press must not send them again. */
  const answeredQuestions = new Set<string>()

  async function attempt(title: string, action: (key: string) => Promise<unknown>): Promise<boolean> {
    const key = sessionKey()
    const refresh = async () => {
      const session = store.state.aiSessions[key]
      if (session) await store.refreshAiSessionThread(session.threadId)
    }
    try {
      await onceInReach(store.state, () => action(key), refresh)
      return true
    } catch (error) {
      toasts.add({ title, description: toErrorMessage(error), color: 'error' })
      return false
    }
  }
  async function answerPlan(title: string, answer: (key: string) => Promise<void>): Promise<void> {
    const id = store.state.aiSessions[sessionKey()]?.pendingPlan?.toolId
    if (!id || isPlanAnswered.value || answered === id) return
    isPlanAnswered.value = true
    const isAsked = (key: string) => store.state.aiSessions[key]?.pendingPlan?.toolId === id
    if (await attempt(title, async key => isAsked(key) && (await answer(key)))) answered = id
    isPlanAnswered.value = false
  }
  /** One answer for each, whatever it is: a second press may come before the first is seen to count. */
  async function answerPermission(
    title: string,
    requestId: string | undefined,
    answer: (key: string, requestId: string) => Promise<void>,
  ): Promise<void> {
    if (!requestId || answering.value || answered === requestId) return
    answering.value = requestId
    if (await attempt(title, key => answer(key, requestId))) answered = requestId
    if (answering.value === requestId) answering.value = null
  }
  async function answerQuestions(
    title: string,
    requestIds: readonly string[],
    answer: (key: string, requestId: string) => Promise<void>,
  ): Promise<void> {
    for (const id of requestIds) {
      if (answeredQuestions.has(id)) continue
      answeredQuestions.add(id)
      if (!(await attempt(title, key => answer(key, id)))) answeredQuestions.delete(id)
    }
  }
  watch(
    () => store.state.aiSessions[sessionKey()]?.pendingPermissions,
    pending => {
      if (!pending?.some(({ requestId }) => requestId === answering.value)) answering.value = null
    },
  )
  watch(
    () => store.state.aiSessions[sessionKey()]?.pendingQuestions,
    pending => {
      const asked = new Set(pending?.map(pendingQuestionKey))
      for (const id of answeredQuestions) if (!asked.has(id)) answeredQuestions.delete(id)
    },
  )

  return {
    permissionResponsePending: computed(() => answering.value !== null),
    planResponsePending: computed(() => isPlanAnswered.value),
    handlePermissionResponse: (optionId, requestId) =>
      answerPermission('Could not answer the permission request', requestId, (key, id) =>
        store.respondPermission(key, optionId, id),
      ),
    handleDismissPermission: requestId =>
      answerPermission('Could not dismiss the permission request', requestId, store.dismissPermission),
    handlePlanApprove: () => answerPlan('Could not approve the plan', store.approvePlan),
    handlePlanDismiss: () => answerPlan('Could not dismiss the plan', store.dismissPlan),
    handleQuestionUpdateAnswers(answers, requestId) {
      if (requestId) store.updatePendingQuestionAnswers(sessionKey(), answers, requestId)
    },
    handleQuestionSubmit: requestIds =>
      answerQuestions('Could not send your answer', requestIds, store.submitAskUserAnswer),
    handleQuestionDismiss: requestIds =>
      answerQuestions('Could not dismiss the question', requestIds, store.dismissQuestion),
  }
}
