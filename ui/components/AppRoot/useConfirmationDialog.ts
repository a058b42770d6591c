import { useOverlay } from '@nuxt/ui/composables'
import ConfirmationModal from '@/components/Common/ConfirmationModal.vue'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'

/** Gives the store its way to ask. */
export function useConfirmationDialog(): void {
  const dialog = useOverlay().create(ConfirmationModal, { destroyOnClose: true })
  setConfirmationPresenter(async options => (await dialog.open(options).result) ?? false)
}
