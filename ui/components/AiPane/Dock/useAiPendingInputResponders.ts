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
    async handlePermissionResponse(optionId, requestId) {
      if (!requestId || answering.value || answered === requestId) return
      answering.value = requestId
      const isSent = await attempt('Could not answer the permission request', key =>
        store.respondPermission(key, optionId, requestId).catch((error: unknown) => {
          console.error('[ai-pane] permission response failed:', error)
          throw error
        }),
      )
      if (isSent) answered = requestId
      if (answering.value === requestId) answering.value = null
    },
    async handleDismissPermission(requestId) {
      await attempt('Could not dismiss the permission request', key =>
        store.dismissPermission(key, requestId),
      )
    },
    handlePlanApprove: () => answerPlan('Could not approve the plan', store.approvePlan),
    handlePlanDismiss: () => answerPlan('Could not dismiss the plan', store.dismissPlan),
    handleQuestionUpdateAnswers(answers, requestId) {
      if (requestId) store.updatePendingQuestionAnswers(sessionKey(), answers, requestId)
    },
    async handleQuestionSubmit(requestIds) {
      for (const id of requestIds) {
        if (answeredQuestions.has(id)) continue
        answeredQuestions.add(id)
        const isSent = await attempt('Could not send your answer', key => store.submitAskUserAnswer(key, id))
        if (!isSent) answeredQuestions.delete(id)
      }
    },
    async handleQuestionDismiss(requestIds) {
      for (const id of requestIds)
        await attempt('Could not dismiss the question', key => store.dismissQuestion(key, id))
    },
  }
}
