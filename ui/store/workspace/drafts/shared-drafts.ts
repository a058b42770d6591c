import { effectScope } from 'vue'
import { state } from '../../app/state.ts'
import { createWorkspaceDrafts, type DraftPath, type WorkspaceDraftCatalog } from './workspace-drafts.ts'

let shared: WorkspaceDraftCatalog | undefined
/** Drafts are shared by all components of the page. */
export const useSharedDrafts = (): WorkspaceDraftCatalog =>
  (shared ??= effectScope(true).run(() => createWorkspaceDrafts(state))!)

export function clearWorkspaceDraftsForResource(path: DraftPath): void {
  useSharedDrafts().clear(path)
}
