import { computed, type ComputedRef, nextTick, onBeforeUnmount, type Ref, watch } from 'vue'
import { useAiPaneInteractions } from '@/components/AiPane/Context/ai-pane-interactions.ts'
import { isLetter } from '@/commands/held-keys/waiting-words.ts'
import { isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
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

/** Who has opened a text begins to write by then. */
const BEGINNING_MS = 5000
/** They lead to where the next letter goes. */
const WITHIN = /^(?:Arrow|Home|End|Shift)/

/** What was opened to be changed is gone: does `begin` before the first letter that was meant for it, unless anything else is done. */
function beforeNextLetter(begin: () => void): void {
  const thread = document.activeElement?.closest('[data-ai-thread-surface]')
  const options = { capture: true }
  const timer = setTimeout(end, BEGINNING_MS)
  function end(): void {
    clearTimeout(timer)
    removeEventListener('keydown', hear, options)
    removeEventListener('pointerdown', end, options)
  }
  function hear(event: KeyboardEvent): void {
    if (WITHIN.test(event.key)) return
    end()
    const isText = (isLetter(event) || event.key === 'Backspace') && !event.isComposing
    const { activeElement: holder } = document
    if (isText && (isPageLevelTarget(holder) || thread?.contains(holder))) begin()
  }
  addEventListener('keydown', hear, options)
  addEventListener('pointerdown', end, options)
}

/** Changes or takes back a prompt that waits to steer a running turn. */
export function useSteerEdit(pending: () => PendingPrompt | undefined): SteerEdit {
  const store = useVelmora()
  const { editQueuedPrompt, removeQueuedPrompt, resendQueuedPrompt, state, steerQueuedPrompt } = store
  const isEditable = () => !!pending() && pending()!.state !== 'sending'
  const withPrompt = (act: (sessionKey: string, queueId: string) => unknown) => {
    const prompt = pending()
    if (prompt) void act(`ai:${prompt.threadId}`, prompt.queueId)
  }
  const interactions = useAiPaneInteractions()
  let begun = { sessionKey: '', text: '' }
  let isByKey = false
  async function save(id: string, text: string, typed: string): Promise<void> {
    const { sessionKey, text: before } = begun
    // What wasn't sent waits for a hand: Enter sends it, as it does everywhere in a thread.
    const send = isByKey && pending()?.state === 'notSent' ? steerQueuedPrompt : () => {}
    if (text === before) return send(sessionKey, id)
    const isQueued = state.aiSessions[sessionKey]?.queuedPrompts?.some(prompt => prompt.id === id)
    if (isQueued && (await editQueuedPrompt(sessionKey, id, text)).ok) return send(sessionKey, id)
    await nextTick()
    giveToPrompt(sessionKey, text, typed)
  }
  function giveToPrompt(sessionKey: string, text: string, typed = text): void {
    useToastQueue().add({
      title: 'Already sent',
      description: 'The agent has your message as it was. What you changed stands in the prompt.',
    })
    // Who was in the middle of a sentence writes on there.
    if (interactions?.writeOnInPrompt(typed)) return
    const kept = state.aiSessions[sessionKey]?.composer ?? { text: '', document: null }
    store.updateAiSessionComposer(sessionKey, joinDrafts(kept, { text, document: null }))
  }
  const edit = useInlineEdit({
    save,
    remove: () => isEditable() && withPrompt(removeQueuedPrompt),
  })
  const editing = computed(() => edit.editingId.value !== null && edit.editingId.value === pending()?.queueId)
  function endSent(): void {
    const { sessionKey, text } = begun
    const isUntouched = edit.editingId.value !== null && edit.draftText.value === text
    const isWaiting = state.aiSessions[sessionKey]?.queuedPrompts.some(
      ({ id }) => id === edit.editingId.value,
    )
    if (isUntouched && !isWaiting) beforeNextLetter(() => giveToPrompt(sessionKey, text))
    edit.commitEdit()
  }
  watch(isEditable, can => can || endSent())
  onBeforeUnmount(endSent)
  return {
    editing,
    draftText: edit.draftText,
    startEditing(text) {
      const prompt = pending()
      if (!prompt || !isEditable()) return
      begun = { sessionKey: `ai:${prompt.threadId}`, text }
      edit.startEditing(prompt.queueId, text)
    },
    commitEdit: edit.commitEdit,
    cancelEdit: edit.cancelEdit,
    onEditorKey(event) {
      isByKey = true
      edit.onEditorKey(event)
      isByKey = false
    },
    cancel: () => withPrompt(removeQueuedPrompt),
    retry: () => withPrompt(steerQueuedPrompt),
    sendNow: () => withPrompt(steerQueuedPrompt),
    resend: () => withPrompt(resendQueuedPrompt),
  }
}
