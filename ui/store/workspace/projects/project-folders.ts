import type { AppState } from '@/model/app/app-state.ts'
import { getActivePlatformAdapter, invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'

type FolderPresenter = (defaultPath: string | null) => Promise<string | null>
let askForPath: FolderPresenter = () => Promise.resolve(null)

/** The shell's own field for a path, for systems without a folder dialog. */
export function setFolderPathPresenter(presenter: FolderPresenter): void {
  askForPath = presenter
}

export async function pickFolder(defaultPath: string | null = null): Promise<string | null> {
  try {
    return await getActivePlatformAdapter().dialog.openFolder({ defaultPath: defaultPath ?? undefined })
  } catch (error) {
    // The name of an error from the host stands in its message.
    if (!String(error).includes('DialogUnavailableError')) throw error
    return askForPath(defaultPath)
  }
}

/** Keeps up with folders that come and go, above all when the person returns to the window. */
export function createFolderWatch(state: AppState): { checkProjectFolders: () => Promise<void> } {
  let newest = 0
  function apply(ids: string[]): void {
    newest++
    state.missingProjectIds = ids
  }
  /** A check that fails is made up for by the next one. */
  async function checkProjectFolders(): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    const asked = newest
    const ids = await invokeBackend('check_project_folders').catch(() => null)
    // What was reported meanwhile is newer than this answer.
    if (ids && isCurrent() && asked === newest) apply(ids)
  }
  void subscribeBackendEvent('projects:folders', apply)
  getActivePlatformAdapter().window.onFocusChanged(
    focused => void (focused && state.ready && checkProjectFolders()),
  )
  return { checkProjectFolders }
}
