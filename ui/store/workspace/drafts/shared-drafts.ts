import { effectScope } from 'vue'
import { state } from '../../app/state.ts'
import { createWorkspaceDrafts, type DraftPath, type WorkspaceDraftCatalog } from './workspace-drafts.ts'

let shared: WorkspaceDraftCatalog | undefined
/** The drafts of the whole page. */
export const useSharedDrafts = (): WorkspaceDraftCatalog =>
  (shared ??= effectScope(true).run(() => createWorkspaceDrafts(state))!)

/** For what is gone: nobody can go on writing there. */
export function clearWorkspaceDraftsForResource(path: DraftPath): void {
  useSharedDrafts().clear(path)
}
