import { parseAppLink } from '@shared/app-links.ts'
import { watch } from 'vue'
import { onAppLink } from '@/platform/backend-bridge.ts'
import { recordError } from '@/store/app/app-log.ts'
import { openAppLink } from '@/store/app/open-app-link.ts'
import { state } from '@/store/app/state.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Opens what a link from outside names, once there is something to open it in. */
export function installAppLinks(): void {
  function open(url: string): void {
    const link = parseAppLink(url)
    if (link) openAppLink(useVelmora(), link).catch(error => recordError(state, 'app link', error))
  }
  watch(
    () => state.ready,
    () => onAppLink(open),
    { once: true },
  )
}
