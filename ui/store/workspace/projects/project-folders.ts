import type { FileFilter } from '@shared/bridge-channels.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { getActivePlatformAdapter, invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'

export type PathKind = 'folder' | 'file'
type PathPresenter = (defaultPath: string | null, kind: PathKind) => Promise<string | null>
let askForPath: PathPresenter = () => Promise.resolve(null)

/** The shell's own field for a path, for systems without a file dialog. */
export function setPathPresenter(presenter: PathPresenter): void {
  askForPath = presenter
}

async function pick(
  choosing: Promise<string | null>,
  kind: PathKind,
  defaultPath: string | null,
): Promise<string | null> {
  try {
    return await choosing
  } catch (error) {
    // The name of an error from the host stands in its message.
    if (!String(error).includes('DialogUnavailableError')) throw error
    return askForPath(defaultPath, kind)
  }
}
export function pickFolder(defaultPath: string | null = null): Promise<string | null> {
  const { dialog } = getActivePlatformAdapter()
  return pick(dialog.openFolder({ defaultPath: defaultPath ?? undefined }), 'folder', defaultPath)
}
export function pickFile(filters?: FileFilter[]): Promise<string | null> {
  return pick(getActivePlatformAdapter().dialog.openFile({ filters }), 'file', null)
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
