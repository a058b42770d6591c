import { type BrowserViewAction, type PageDownload, WANTS_TO_STAY } from '@shared/browser-views.ts'
import { browserViewDownloads, browserViewStates, getBrowserViewApi } from './browser-views.ts'

/** Time limit for a page's answer. A page that hangs has none. */
const ASK_MS = 1000

/** Whether the page stays loaded when its pane is closed, so that it is there again with all changes when the pane is brought back. */
export const outlivesPane = (browserId: string): boolean => browserViewStates.get(browserId)?.written === true

export const listRunningDownloads = (): PageDownload[] =>
  [...browserViewDownloads.values()].flat().filter(({ state }) => state === 'running')

/** Lists web pages with unsaved changes or a half-written entry, also those of closed panes. With `among`, only these pages are asked. */
export async function listPagesAtRisk(among?: ReadonlySet<string>): Promise<string[]> {
  const api = getBrowserViewApi()
  if (!api) return []
  const found = await Promise.all(
    [...browserViewStates.values()].map(async ({ browserId, title, url }) => {
      if (among && !among.has(browserId)) return []
      const late = new Promise<boolean>(resolve => setTimeout(resolve, ASK_MS, false))
      const tell = (action: BrowserViewAction) =>
        api.act(browserId, action).then(
          ({ value }) => value === true,
          () => false,
        )
      const asked = tell({ type: 'evaluate', expression: WANTS_TO_STAY }).then(
        isSo => isSo || tell({ type: 'holdsEntry' }),
      )
      return (await Promise.race([asked, late])) ? `Unsaved changes in the page “${title || url}”` : []
    }),
  )
  return found.flat()
}
