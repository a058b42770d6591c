import type { QuestionAnswers } from '@shared/ai/session-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, ref, watch } from 'vue'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface PendingInputHandlers {
  permissionResponsePending: ComputedRef<boolean>
  planResponsePending: ComputedRef<boolean>
  respondPermission: (optionId: string, requestId: string | undefined) => Promise<void>
  dismissPermission: (requestId: string | undefined) => Promise<void>
  approvePlan: () => Promise<void>
  dismissPlan: () => Promise<void>
  updateAnswers: (answers: QuestionAnswers, requestId: string | undefined) => void
  submitQuestion: (requestIds: readonly string[]) => Promise<void>
  dismissQuestion: (requestIds: readonly string[]) => Promise<void>
}

/** Sends a person's answers to the agent, and says which one didn't arrive: it can be given again. */
export function useAiPendingInputResponders(sessionKey: () => string): PendingInputHandlers {
  const store = useVelmora()
  const toasts = useToastQueue()
  const answering = ref<string | null>(null)
  const isPlanAnswered = ref(false)

  async function attempt(title: string, action: () => Promise<unknown>): Promise<void> {
    try {
      await action()
    } catch (error) {
      toasts.add({ title, description: toErrorMessage(error), color: 'error' })
    }
  }
  async function answerPlan(title: string, answer: (key: string) => Promise<void>): Promise<void> {
    if (isPlanAnswered.value) return
    isPlanAnswered.value = true
    await attempt(title, () => answer(sessionKey()))
    isPlanAnswered.value = false
  }
  watch(
    () => store.state.aiSessions[sessionKey()]?.pendingPermissions,
    pending => {
      if (!pending?.some(({ requestId }) => requestId === answering.value)) answering.value = null
    },
  )

  return {
    permissionResponsePending: computed(() => answering.value !== null),
    planResponsePending: computed(() => isPlanAnswered.value),
    async respondPermission(optionId, requestId) {
      if (!requestId || answering.value) return
      answering.value = requestId
      await attempt('Could not answer the permission request', () =>
        store.respondPermission(sessionKey(), optionId, requestId).catch((error: unknown) => {
          console.error('[ai-pane] permission response failed:', error)
          throw error
        }),
      )
      if (answering.value === requestId) answering.value = null
    },
    dismissPermission: requestId =>
      attempt('Could not dismiss the permission request', () =>
        store.dismissPermission(sessionKey(), requestId),
      ),
    approvePlan: () => answerPlan('Could not approve the plan', store.approvePlan),
    dismissPlan: () => answerPlan('Could not dismiss the plan', store.dismissPlan),
    updateAnswers(answers, requestId) {
      if (requestId) store.updatePendingQuestionAnswers(sessionKey(), answers, requestId)
    },
    async submitQuestion(requestIds) {
      for (const id of requestIds)
        await attempt('Could not send your answer', () => store.submitAskUserAnswer(sessionKey(), id))
    },
    async dismissQuestion(requestIds) {
      for (const id of requestIds)
        await attempt('Could not dismiss the question', () => store.dismissQuestion(sessionKey(), id))
    },
  }
}
