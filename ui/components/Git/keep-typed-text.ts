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

/** For a message that an agent writes: who writes one of their own meanwhile keeps that, and may still take the other. */
export function keepTypedText(draft: Ref<string>): () => (message: string) => void {
  const offerReplaced = useReplacedText()
  const toasts = useToastQueue()
  function put(message: string): void {
    const before = draft.value
    draft.value = message
    offerReplaced(before, () => (draft.value = before))
  }
  return () => {
    const before = draft.value
    return message => {
      if (draft.value === before) return put(message)
      toasts.add({
        title: 'Your own text stays',
        description: `The agent's: ${message.trim().split('\n')[0]}`,
        icon: 'i-lucide-sparkles',
        actions: [{ label: 'Use it', color: 'neutral', variant: 'outline', onClick: () => put(message) }],
      })
    }
  }
}
