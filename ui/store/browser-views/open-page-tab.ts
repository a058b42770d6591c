import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'
import { attempt } from '../app/attempt.ts'
import { state } from '../app/state.ts'
import { useVelmora } from '../useVelmora.ts'
import { ensureBrowserView } from './browser-views.ts'

/** Opens a web page in a new tab, as a browser does for a link that was clicked with Ctrl, Shift or the middle button. */
export function openPageTab(api: BrowserViewApi, url: string, isInFront: boolean): Promise<unknown> {
  const binding = createBrowserBinding(url)
  return attempt(state, async () => {
    await useVelmora().openPane({ binding, placement: { mode: 'newTab' }, focus: isInFront })
    // A page in the background is loaded at once.
    await ensureBrowserView(api, binding.browserId, url)
  })
}
