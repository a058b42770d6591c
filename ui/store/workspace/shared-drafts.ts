import { effectScope } from 'vue'
import { state } from '../app/state.ts'
import { createWorkspaceDrafts, type DraftPath, type WorkspaceDrafts } from './workspace-drafts.ts'

let shared: WorkspaceDrafts | undefined
/** The drafts of the whole page. */
export const useSharedDrafts = (): WorkspaceDrafts =>
  (shared ??= effectScope(true).run(() => createWorkspaceDrafts(state))!)

/** For what is gone: nobody can go on writing there. */
export function clearWorkspaceDraftsForResource(path: DraftPath): void {
  useSharedDrafts().clear(path)
}
