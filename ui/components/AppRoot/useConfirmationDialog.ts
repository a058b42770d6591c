import { useOverlay } from '@nuxt/ui/composables'
import ConfirmationModal from '@/components/Common/ConfirmationModal.vue'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'
import { noteUndoEnd } from '@/store/app/undo-toasts.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { untilTypingRests } from './useTypingGuard.ts'

/** Gives the store its way to ask. */
export function useConfirmationDialog(): void {
  const overlay = useOverlay()
  const { state } = useVelmora()
  const asked = new Set<string>()
  setConfirmationPresenter(async options => {
    // Pressed twice, the same thing is asked once, and done once.
    const question = JSON.stringify(options)
    if (asked.has(question)) return false
    asked.add(question)
    try {
      await untilTypingRests()
      // A dialog that was destroyed can't be opened again: each question has its own.
      const dialog = overlay.create(ConfirmationModal, { destroyOnClose: true })
      const answer = (await dialog.open(options).result) ?? false
      // Who wants it back right after means no older change of tabs. What does come back offers that itself.
      if (answer && options.confirmColor === 'error')
        noteUndoEnd(state, {
          at: performance.now(),
          title: "This can't be undone here",
          description: `You confirmed “${options.title.replace(/\?$/, '')}”.`,
        })
      return answer
    } finally {
      asked.delete(question)
    }
  })
}
