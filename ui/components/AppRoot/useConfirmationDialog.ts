import { useOverlay } from '@nuxt/ui/composables'
import ConfirmationModal from '@/components/Common/ConfirmationModal.vue'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'

/** Gives the store its way to ask. */
export function useConfirmationDialog(): void {
  const overlay = useOverlay()
  // A dialog that was destroyed can't be opened again: each question has its own.
  setConfirmationPresenter(
    async options =>
      (await overlay.create(ConfirmationModal, { destroyOnClose: true }).open(options).result) ?? false,
  )
}
