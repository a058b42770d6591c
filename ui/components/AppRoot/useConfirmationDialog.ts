import { useOverlay } from '@nuxt/ui/composables'
import ConfirmationModal from '@/components/Common/ConfirmationModal.vue'
import { untilHandsRest } from '@/platform/hand.ts'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'

/** Gives the store its way to ask. */
export function useConfirmationDialog(): void {
  const overlay = useOverlay()
  const asked = new Set<string>()
  setConfirmationPresenter(async options => {
    // Pressed twice, the same thing is asked once, and done once.
    const question = JSON.stringify(options)
    if (asked.has(question)) return false
    asked.add(question)
    try {
      await untilHandsRest()
      // A dialog that was destroyed can't be opened again: each question has its own.
      const dialog = overlay.create(ConfirmationModal, { destroyOnClose: true })
      return (await dialog.open(options).result) ?? false
    } finally {
      asked.delete(question)
    }
  })
}
