import { useOverlay } from '@nuxt/ui/composables'
import { watchDebounced } from '@vueuse/core'
import ConfirmationModal from '@/components/Common/ConfirmationModal.vue'
import { type ConfirmationOptions, setConfirmationPresenter } from '@/store/app/confirmation.ts'

/** What changes for a moment only, as between two steps of a task, changes no question. */
const SETTLE_MS = 700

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
      let isPending = options.isPending
      function follow(now: ConfirmationOptions | null): void {
        isPending = now?.isPending
        if (now) dialog.patch({ ...now, isPending })
        else dialog.close(false)
      }
      const debounce = () => (isPending ? 0 : SETTLE_MS)
      const unwatch = current && watchDebounced(current, follow, { debounce })
      return (await result.finally(unwatch)) ?? false
    } finally {
      asked.delete(question)
    }
  })
}
