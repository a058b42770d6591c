/*
 * Runs backend commands that delete, move or reveal a library artifact. A failed command rejects
 * to the caller, and the follow-up work, clearing drafts or opening a folder, is then skipped.
 */
import { getParentPath } from '@shared/paths.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { openPathInFileManager } from '../app/open-local.ts'
import { state } from '../app/state.ts'
import { clearWorkspaceDraftsForResource } from '../workspace/drafts/shared-drafts.ts'

/** Whether this page may change the library. Always true on the desktop; a paired device needs the permission. */
export const canManageLibrary = (): boolean =>
  !isRemoteControlClient() || state.settings.remoteControlPermissions?.allowLibraryManagement === true

export async function deleteLibraryArtifact(id: string): Promise<void> {
  await invokeBackend('delete_library_artifact', { id })
  // Runs only after the backend has deleted the artifact, so a failed deletion keeps the drafts.
  for (const kind of ['artifact-inspector', 'artifact-data', 'artifact-data-selection'] as const)
    clearWorkspaceDraftsForResource([kind, id])
}
export async function moveLibraryArtifact(id: string, projectId: string | null): Promise<void> {
  await invokeBackend('move_library_artifact', { id, projectId })
}
export async function revealArtifactFolder(id: string): Promise<void> {
  // The artifact's `index.html` only serves to find its folder, whose path is the parent of the
  // resolved one.
  const path = await invokeBackend('resolve_library_artifact_file', { id, path: 'index.html' })
  const folder = getParentPath(path)
  if (folder) await openPathInFileManager(folder)
}
