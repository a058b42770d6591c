import { shallowReactive } from 'vue'
import type { LibraryChange } from '@shared/contract/library.ts'
import type { BrowserViewState } from '@shared/browser-views.ts'
import { artifactUrl } from '@/model/library/artifact-types.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'
import {
  browserViewDialogs,
  browserViewStates,
  ensureBrowserView,
  getBrowserViewEntry,
} from '../browser-views/browser-views.ts'

// An artifact's page stays loaded while no pane shows it, so that text typed there isn't lost. Therefore, this module knows which
// pages are outdated, and not their panes.

/** Browser ids of outdated pages: the artifact's files have changed since loading, but not through the page itself. */
const old = new Set<string>()

/** Sites from which the person doesn't let an artifact load, each after the artifact's id. They are asked again after a restart. */
export const refusedSites: Set<string> = shallowReactive(new Set())

export function noteArtifactChange({ contentChanged, id, kind, viaDataApi }: LibraryChange): void {
  if (kind === 'deleted' || !contentChanged || viaDataApi) return
  for (const [browserId, { url }] of browserViewStates)
    if (url.startsWith(artifactUrl(id))) old.add(browserId)
}
export const isArtifactPageOld = (browserId: string): boolean => old.has(browserId)

export function ensureArtifactPage(
  api: BrowserViewApi,
  browserId: string,
  artifactId: string,
): Promise<BrowserViewState> {
  if (!getBrowserViewEntry(browserId)) old.delete(browserId)
  return ensureBrowserView(api, browserId, artifactUrl(artifactId), 'artifact')
}
export async function reloadArtifactPage(api: BrowserViewApi, browserId: string): Promise<void> {
  old.delete(browserId)
  try {
    await api.act(browserId, { type: 'reload' })
  } catch (error) {
    // The page may ask "Leave page?", for example. The reload then waits for the person's answer, and hasn't failed.
    if (browserViewDialogs.has(browserId)) return
    // The page is still outdated.
    old.add(browserId)
    throw error
  }
}
