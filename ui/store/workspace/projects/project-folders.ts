import type { FileFilter } from '@shared/bridge-channels.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { getActivePlatformAdapter, invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'

export type PathKind = 'folder' | 'file'
type PathPresenter = (defaultPath: string | null, kind: PathKind) => Promise<string | null>
let askForPath: PathPresenter = () => Promise.resolve(null)

/** Sets the dialog in which a path can be typed. It is used on systems without a file dialog. */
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
    // The host's error can only be recognised by its message, because its `name` is lost on the way here.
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

/** Determines which project folders are missing, and checks that again whenever the window gets the focus. */
export function createFolderWatch(state: AppState): { checkProjectFolders: () => Promise<void> } {
  let newest = 0
  function apply(ids: string[]): void {
    newest++
    state.missingProjectIds = ids
  }
  /** Asks the backend which folders are missing. Errors are ignored, as the next check follows soon. */
  async function checkProjectFolders(): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    const asked = newest
    const ids = await invokeBackend('check_project_folders').catch(() => null)
    // If an event has reported the missing folders during this request, it is newer than the reply.
    if (ids && isCurrent() && asked === newest) apply(ids)
  }
  void subscribeBackendEvent('projects:folders', apply)
  getActivePlatformAdapter().window.onFocusChanged(
    focused => void (focused && state.ready && checkProjectFolders()),
  )
  return { checkProjectFolders }
}
