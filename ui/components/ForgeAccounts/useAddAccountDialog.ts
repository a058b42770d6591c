import { useOverlay } from '@nuxt/ui/composables'
import type { ForgeFields } from '@shared/forge-refs.ts'
import SettingsAccountAddFlow from './SettingsAccountAddFlow.vue'

export function useAddAccountDialog(): {
  /** Opens the dialog, for the given forge or with a choice. Resolves to whether an account was added. */
  openAddAccount: (origin?: ForgeFields | null) => Promise<boolean>
} {
  const overlay = useOverlay()
  return {
    async openAddAccount(origin) {
      const dialog = overlay.create(SettingsAccountAddFlow, {
        destroyOnClose: true,
        props: { origin: origin ?? undefined },
      })
      return (await dialog.open().result) === true
    },
  }
}
