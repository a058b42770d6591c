import type { EventName, EventPayload } from '@shared/contract/index.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { BackendLoad, LoadStage } from './backend-loads.ts'

export type ProjectChange =
  | { kind: 'added' | 'scanned' | 'relocated'; projectId: string }
  /** `project` is what it was before. */
  | { kind: 'removed'; projectId: string; project: Project }

/** What one area adds to the store. */
export interface StoreArea<Operations extends object = object> {
  operations: Operations
  /** Heard from the building of the store on, as long as the page lives. */
  events?: { [N in EventName]?: (payload: EventPayload<N>) => unknown }
  loads?: Partial<Record<LoadStage, readonly BackendLoad[]>>
  /** What has to follow when a project comes, changes or goes. */
  followProject?: (change: ProjectChange) => unknown
  /** The backend's process was replaced, and with it went what ran in it. */
  markLiveWorkLost?: (message: string) => void
}
