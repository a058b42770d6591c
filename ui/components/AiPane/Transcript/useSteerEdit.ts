import { wasLeft } from '@shared/ai/held-prompts.ts'
import { computed, type ComputedRef, nextTick, onBeforeUnmount, type Ref, watch } from 'vue'
import { useAiPaneInteractions } from '@/components/AiPane/Context/ai-pane-interactions.ts'
import { useInlineEdit } from '@/components/AiPane/Parts/useInlineEdit.ts'
import { joinDrafts } from '@/model/ai/prompt/prompt-document.ts'
import type { PendingPrompt } from '@/model/ai/ui-message.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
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

/** Edits or removes a prompt that is queued during a running turn. The prompt isn't sent while it is being edited. */
export function useSteerEdit(pending: () => PendingPrompt | undefined): SteerEdit {
  const store = useVelmora()
  const { correctQueuedPrompt, editQueuedPrompt, removeQueuedPrompt } = store
  const { resendQueuedPrompt, state, steerQueuedPrompt } = store
  const isEditable = () => !!pending() && pending()!.state !== 'sending'
  const withPrompt = (act: (sessionKey: string, queueId: string) => unknown) => {
    const prompt = pending()
    if (prompt) void act(`ai:${prompt.threadId}`, prompt.queueId)
  }
  const interactions = useAiPaneInteractions()
  let begun = { sessionKey: '', text: '', isResumed: false }
  /** The function that sends the prompt after this edit, if the edit was ended by "Send now" or "Retry". */
  let sending: typeof steerQueuedPrompt | undefined
  const isWaiting = (id: string) =>
    state.aiSessions[begun.sessionKey]?.queuedPrompts.some(prompt => prompt.id === id) ?? false
  async function save(id: string, text: string, typed: string): Promise<void> {
    const { sessionKey, text: before } = begun
    const send = sending
    if (text === before) return send ? send(sessionKey, id) : keepAsItWas(id)
    if (isWaiting(id) && (await editQueuedPrompt(sessionKey, id, text)).ok) {
      // If the prompt has left the queue, saving has sent it already.
      if (send && isWaiting(id)) await send(sessionKey, id)
      return
    }
    await nextTick()
    giveToPrompt(sessionKey, text, typed)
  }
  function giveToPrompt(sessionKey: string, text: string, typed: string): void {
    useToastQueue().add({
      title: 'Already sent',
      description: 'The agent has your message as it was. What you changed stands in the prompt.',
    })
    // The prompt was sent before it was saved. If the composer is open, put the text there, else into the thread's stored draft.
    if (interactions?.writeOnInPrompt(typed)) return
    const kept = state.aiSessions[sessionKey]?.composer ?? { text: '', document: null }
    store.updateAiSessionComposer(sessionKey, joinDrafts(kept, { text, document: null }))
  }
  const keepAsItWas = (id: string) => correctQueuedPrompt(begun.sessionKey, id, begun.isResumed ? '' : null)
  const edit = useInlineEdit({
    save,
    cancel: keepAsItWas,
    remove: () => isEditable() && withPrompt(removeQueuedPrompt),
  })
  const editing = computed(() => edit.editingId.value !== null && edit.editingId.value === pending()?.queueId)
  function endBy(end: () => void, send: typeof sending): void {
    sending = send
    end()
    sending = undefined
  }
  const press = (send: typeof steerQueuedPrompt) => () =>
    editing.value ? endBy(edit.commitEdit, send) : withPrompt(send)
  watch(isEditable, can => can || edit.commitEdit())
  onBeforeUnmount(edit.commitEdit)
  return {
    editing,
    draftText: edit.draftText,
    startEditing(text) {
      const prompt = pending()
      if (!prompt || !isEditable()) return
      const { queueId, threadId } = prompt
      const sessionKey = `ai:${threadId}`
      const queued = state.aiSessions[sessionKey]?.queuedPrompts.find(({ id }) => id === queueId)
      begun = { sessionKey, text, isResumed: !!queued && wasLeft(queued) }
      edit.startEditing(queueId, text)
      correctQueuedPrompt(sessionKey, queueId, '')
    },
    commitEdit: edit.commitEdit,
    cancelEdit: edit.cancelEdit,
    onEditorKey(event) {
      // Enter saves the text. If sending the prompt had failed, also send it, as it wouldn't be sent by itself.
      endBy(() => edit.onEditorKey(event), pending()?.state === 'notSent' ? steerQueuedPrompt : undefined)
    },
    cancel() {
      withPrompt(removeQueuedPrompt)
      edit.cancelEdit()
    },
    retry: press(steerQueuedPrompt),
    sendNow: press(steerQueuedPrompt),
    resend: press(resendQueuedPrompt),
  }
}
