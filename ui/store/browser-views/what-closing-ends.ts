import { type PageDownload, WANTS_TO_STAY } from '@shared/browser-views.ts'
import { collectReferencedBrowserIds } from './referenced-views.ts'
import { browserViewDownloads, browserViewStates, getBrowserViewApi } from './browser-views.ts'

/** Time limit for a page's answer. A page that hangs has none. */
const ASK_MS = 1000

export const listRunningDownloads = (): PageDownload[] =>
  [...browserViewDownloads.values()].flat().filter(({ state }) => state === 'running')

/** Lists web pages with unsaved changes. Pages of closed panes aren't asked: that was done when their panes were closed. */
export async function listPagesAtRisk(among = collectReferencedBrowserIds()): Promise<string[]> {
  const api = getBrowserViewApi()
  if (!api) return []
  const found = await Promise.all(
    [...browserViewStates.values()].map(async ({ browserId, title, url }) => {
      if (!among.has(browserId)) return []
      const late = new Promise<boolean>(resolve => setTimeout(resolve, ASK_MS, false))
      const asked = api.act(browserId, { type: 'evaluate', expression: WANTS_TO_STAY }).then(
        ({ value }) => value === true,
        () => false,
      )
      return (await Promise.race([asked, late])) ? `Unsaved changes in the page “${title || url}”` : []
    }),
  )
  return found.flat()
}
