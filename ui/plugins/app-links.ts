import { watch } from 'vue'
import { onAppLink } from '@/platform/backend-bridge.ts'
import { recordError } from '@/store/app/app-log.ts'
import { state } from '@/store/app/state.ts'
import { handleAppLinkUrl } from '@/store/open-link.ts'

/** Opens links to this application that were clicked in other programs. Waits until the page is ready. */
export function installAppLinks(): void {
  const open = (url: string) =>
    void handleAppLinkUrl(url).catch(error => recordError(state, 'app link', error))
  watch(
    () => state.ready,
    () => onAppLink(open),
    { once: true },
  )
}
