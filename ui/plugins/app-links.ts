import { watch } from 'vue'
import { onAppLink } from '@/platform/backend-bridge.ts'
import { recordError } from '@/store/app/app-log.ts'
import { state } from '@/store/app/state.ts'
import { handleAppLinkUrl } from '@/store/open-link.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/**
 * Opens links to this application that were clicked in other programs. Waits until everything is loaded: a thread that isn't yet
 * would seem not to exist.
 */
export function installAppLinks(): void {
  const open = (url: string) =>
    void handleAppLinkUrl(url).catch(error => recordError(state, 'app link', error))
  async function listen(): Promise<void> {
    await useVelmora().init()
    onAppLink(open)
  }
  watch(() => state.ready, listen, { once: true })
}
