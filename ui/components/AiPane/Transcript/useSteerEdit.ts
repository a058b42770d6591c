import { type Ref, watch, computed, type ComputedRef } from 'vue'
import { useInlineEdit } from '@/components/AiPane/Parts/useInlineEdit.ts'
import type { PendingPrompt } from '@/model/ai/ui-message.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface SteerEdit {
  editing: ComputedRef<boolean>
  draftText: Ref<string>
  startEditing: (text: string) => void
  commitEdit: () => void
  cancelEdit: () => void
  onEditorKey: (event: KeyboardEvent) => void
  cancel: () => void
  retry: () => void
  sendNow: () => void
  resend: () => void
}

/** Changes or takes back a prompt that waits to steer a running turn. */
export function useSteerEdit(pending: () => PendingPrompt | undefined): SteerEdit {
  const { editQueuedPrompt, removeQueuedPrompt, resendQueuedPrompt, state, steerQueuedPrompt } = useVelmora()
  const isEditable = () => !!pending() && pending()!.state !== 'sending'
  const withPrompt = (act: (sessionKey: string, queueId: string) => unknown) => {
    const prompt = pending()
    if (prompt) void act(`ai:${prompt.threadId}`, prompt.queueId)
  }
  const edit = useInlineEdit({
    save: (_, text) => isEditable() && withPrompt((key, id) => editQueuedPrompt(key, id, text)),
    remove: () => isEditable() && withPrompt(removeQueuedPrompt),
  })
  const editing = computed(() => edit.editingId.value !== null && edit.editingId.value === pending()?.queueId)
  watch(isEditable, can => {
    if (can || edit.editingId.value === null) return
    edit.cancelEdit()
    state.error = 'The steer was already sent, so your edit was not applied.'
  })
  return {
    editing,
    draftText: edit.draftText,
    startEditing(text) {
      if (isEditable()) edit.startEditing(pending()!.queueId, text)
    },
    commitEdit: edit.commitEdit,
    cancelEdit: edit.cancelEdit,
    onEditorKey: edit.onEditorKey,
    cancel: () => withPrompt(removeQueuedPrompt),
    retry: () => withPrompt(steerQueuedPrompt),
    sendNow: () => withPrompt(steerQueuedPrompt),
    resend: () => withPrompt(resendQueuedPrompt),
  }
}
