import { useOverlay } from '@nuxt/ui/composables'
import type { ForgeFields } from '@shared/forge-refs.ts'
import { isRemoteControlClient, useToastQueue } from '@/platform/backend-bridge.ts'
import SettingsAccountAddFlow from './SettingsAccountAddFlow.vue'

export function useAddAccountDialog(): {
  /** Opens the dialog, for the given forge or with a choice. Resolves to whether an account was added. */
  openAddAccount: (origin?: ForgeFields | null) => Promise<boolean>
} {
  const overlay = useOverlay()
  return {
    async openAddAccount(origin) {
      // Signing in needs the computer's browser and keys, so paired devices may not do it.
      if (isRemoteControlClient()) {
        useToastQueue().add({
          title: 'Accounts are connected on the computer',
          description: 'Open Settings there, and then “Integrations”.',
          icon: 'i-lucide-lock',
        })
        return false
      }
      const dialog = overlay.create(SettingsAccountAddFlow, {
        destroyOnClose: true,
        props: { origin: origin ?? undefined },
      })
      return (await dialog.open().result) === true
    },
  }
}
