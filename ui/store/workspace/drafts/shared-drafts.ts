import { effectScope } from 'vue'
import { state } from '../../app/state.ts'
import { createWorkspaceDrafts, type DraftPath, type WorkspaceDraftCatalog } from './workspace-drafts.ts'

let shared: WorkspaceDraftCatalog | undefined
/** Returns the unsent texts of the whole page. All components share them. */
export const useSharedDrafts = (): WorkspaceDraftCatalog =>
  (shared ??= effectScope(true).run(() => createWorkspaceDrafts(state))!)

export function clearWorkspaceDraftsForResource(path: DraftPath): void {
  useSharedDrafts().clear(path)
}
