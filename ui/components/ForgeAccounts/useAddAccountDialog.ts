import { useOverlay } from '@nuxt/ui/composables'
import type { ForgeFields } from '@shared/forge-refs.ts'
import SettingsAccountAddFlow from './SettingsAccountAddFlow.vue'

export function useAddAccountDialog(): {
  /** Connects an account, on the given forge or one that the person picks. True when one was added. */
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
