import { useOverlay } from '@nuxt/ui/composables'
import { watch } from 'vue'
import ConfirmationModal from '@/components/Common/ConfirmationModal.vue'
import { type ConfirmationOptions, setConfirmationPresenter } from '@/store/app/confirmation.ts'

export function useConfirmationDialog(): void {
  const overlay = useOverlay()
  const asked = new Set<string>()
  setConfirmationPresenter(async (options, current) => {
    // After a double click, the same question may be asked twice. Show it only once.
    const question = JSON.stringify(options)
    if (asked.has(question)) return false
    asked.add(question)
    try {
      // A destroyed overlay can't be reopened, so each question creates a new one.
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
