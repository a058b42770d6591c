import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef } from 'vue'
import { findShortcutActionsForEvent } from '@/commands/shortcuts/key-events.ts'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { type PendingClientToolCall, useAppAiClientTools } from '@/store/assistant/client-tool-host.ts'

export interface AppPromptToolConfirmation {
  /** What the agent of the thread, or its companion, may do only with the person's word. */
  pending: ComputedRef<PendingClientToolCall | null>
  confirm: () => Promise<void>
  cancel: () => Promise<void>
  /** For the whole view of the thread: its keys answer from everywhere but where somebody writes. */
  hearKeys: (event: KeyboardEvent) => void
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
      // As long as it is asked, these keys mean nothing else here.
      const [id = ''] = findShortcutActionsForEvent(event, bindings.value, ['appAiPrompt'])
      const act = answers[id]
      if (!act) return
      event.preventDefault()
      event.stopPropagation()
      void act()
    },
  }
}
