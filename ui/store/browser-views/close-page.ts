import type { PaneAddress } from '@/model/workspace/state.ts'
import { useVelmora } from '../useVelmora.ts'
import { getBrowserViewApi } from './browser-views.ts'

/** Closes the web page in front: the window that a page has opened above itself, or else the pane. */
export async function closePage({ paneId, tabId }: PaneAddress, browserId: string): Promise<void> {
  // A page that was never loaded has no window, and the host doesn't know it.
  const asked = await getBrowserViewApi()
    ?.act(browserId, { type: 'closeWindow' })
    .catch(() => null)
  if (asked?.value !== true) await useVelmora().closeTabPane(tabId, paneId)
}
