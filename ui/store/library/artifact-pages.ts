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

// The pages of artifacts go on living while no pane shows them, and so does what was typed in them. Whether one is old is
// therefore known here, and not in the pane.

/** Those whose files somebody else than the page itself has changed since it was loaded. */
const old = new Set<string>()

export function noteArtifactChange({ contentChanged, id, kind, viaDataApi }: LibraryChange): void {
  if (kind === 'deleted' || !contentChanged || viaDataApi) return
  for (const [browserId, { url }] of browserViewStates)
    if (url.startsWith(artifactUrl(id))) old.add(browserId)
}
export const isArtifactPageOld = (browserId: string): boolean => old.has(browserId)

/** The artifact's page of that name, made when there is none. */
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
    // The page asks before it goes, or as soon as it is there: the person decides.
    if (browserViewDialogs.has(browserId)) return
    // It is still owed.
    old.add(browserId)
    throw error
  }
}
