import { useOverlay } from '@nuxt/ui/composables'
import { watch } from 'vue'
import ConfirmationModal from '@/components/Common/ConfirmationModal.vue'
import { type ConfirmationOptions, setConfirmationPresenter } from '@/store/app/confirmation.ts'

/** Gives the store its way to ask. */
export function useConfirmationDialog(): void {
  const overlay = useOverlay()
  const asked = new Set<string>()
  setConfirmationPresenter(async (options, current) => {
    // Pressed twice, the same thing is asked once, and done once.
    const question = JSON.stringify(options)
    if (asked.has(question)) return false
    asked.add(question)
    try {
      // A dialog that was destroyed can't be opened again: each question has its own.
      const dialog = overlay.create(ConfirmationModal, { destroyOnClose: true })
      const { result } = dialog.open(options)
      function follow(now: ConfirmationOptions | null): void {
        if (now) dialog.patch({ isPending: false, ...now })
        else dialog.close(false)
      }
      const unwatch = current && watch(current, follow)
      return (await result.finally(unwatch)) ?? false
    } finally {
      asked.delete(question)
    }
  })
}
