import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef } from 'vue'
import { findShortcutActionsForEvent } from '@/commands/shortcuts/key-events.ts'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { noteQuestionPlace } from '@/store/assistant/hidden-questions.ts'
import { type PendingClientToolCall, useAppAiClientTools } from '@/store/assistant/client-tool-host.ts'

export interface AppPromptToolConfirmation {
  /**
   * Tool call that waits for a confirmation. It comes from the thread's agent, or from the assistant that helps in the same
   * thread.
   */
  pending: ComputedRef<PendingClientToolCall | null>
  confirm: () => Promise<void>
  cancel: () => Promise<void>
  /** Handles the shortcuts for confirming and cancelling, anywhere in the thread's view except in text fields. */
  hearKeys: (event: KeyboardEvent) => void
}

export function useAppPromptToolConfirmation(
  threadId: () => string,
  reportError: (message: string) => void,
): AppPromptToolConfirmation {
  const tools = useAppAiClientTools()
  const pending = computed(() => tools.pendingConfirmationFor(threadId()))
  const isVisible = usePaneDataVisibility()
  noteQuestionPlace(threadId, () => isVisible.value)
  const answer = (how: 'confirm' | 'cancel') => async () => {
    if (!pending.value) return
    try {
      await tools[how](pending.value.threadId)
    } catch (error) {
      reportError(toErrorMessage(error))
    }
  }
  const [confirm, cancel] = [answer('confirm'), answer('cancel')]

  const bindings = useShortcutBindings()
  const answers: Readonly<Record<string, () => Promise<void>>> = {
    confirmAppAiToolCall: confirm,
    dismissAppAiPrompt: cancel,
  }
  return {
    pending,
    confirm,
    cancel,
    hearKeys(event) {
      const isTaken = event.defaultPrevented || event.isComposing || event.repeat
      if (!pending.value || isTaken || isEditableElement(event.target)) return
      // While a confirmation is pending, its shortcuts have no other function in the thread's view.
      const [id = ''] = findShortcutActionsForEvent(event, bindings.value, ['appAiPrompt'])
      const act = answers[id]
      if (!act) return
      event.preventDefault()
      event.stopPropagation()
      void act()
    },
  }
}
