import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef } from 'vue'
import { type PendingClientToolCall, useAppAiClientTools } from '@/store/assistant/client-tool-host.ts'

export interface AppPromptToolConfirmation {
  /** What the agent of the thread, or its companion, may do only with the person's word. */
  pending: ComputedRef<PendingClientToolCall | null>
  confirm: () => Promise<void>
  cancel: () => Promise<void>
}

export function useAppPromptToolConfirmation(
  threadId: () => string,
  reportError: (message: string) => void,
): AppPromptToolConfirmation {
  const tools = useAppAiClientTools()
  const pending = computed(() => tools.pendingConfirmationFor(threadId()))
  const answer = (how: 'confirm' | 'cancel') => async () => {
    if (!pending.value) return
    try {
      await tools[how](pending.value.threadId)
    } catch (error) {
      reportError(toErrorMessage(error))
    }
  }
  return { pending, confirm: answer('confirm'), cancel: answer('cancel') }
}
