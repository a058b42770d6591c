import type { Ref } from 'vue'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { createUndoToastManager } from '@/store/app/undo-toasts.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Offers to bring back what a person had written when an agent's words took its place. */
export function useReplacedText(): (text: string, bringBack: () => void) => void {
  const showUndoToast = createUndoToastManager(useVelmora().state, useToastQueue)
  return (text, undo) => {
    const [description] = text.trim().split('\n')
    if (description) showUndoToast({ title: 'Your text was replaced', description, finalize: () => {}, undo })
  }
}

/** For a message that an agent writes: what the person types meanwhile stays, below it. */
export function keepTypedText(draft: Ref<string>): () => (message: string) => void {
  const offerReplaced = useReplacedText()
  return () => {
    const before = draft.value
    return message => {
      if (draft.value !== before) {
        draft.value = `${message}\n\n${draft.value}`
        return
      }
      draft.value = message
      offerReplaced(before, () => (draft.value = before))
    }
  }
}
