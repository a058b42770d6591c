import type { EventName, EventPayload } from '@shared/contract/index.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { BackendLoad, LoadStage } from './backend-loads.ts'

export type ProjectChange =
  | { kind: 'added' | 'scanned' | 'relocated'; projectId: string }
  /** `project` is the record as it was before its removal. */
  | { kind: 'removed'; projectId: string; project: Project }

/** Part of the store for one area of the application. */
export interface StoreArea<Operations extends object = object> {
  operations: Operations
  events?: { [N in EventName]?: (payload: EventPayload<N>) => unknown }
  loads?: Partial<Record<LoadStage, readonly BackendLoad[]>>
  followProject?: (change: ProjectChange) => unknown
  /** Call after the backend was restarted. All work that was running there has ended. */
  markLiveWorkLost?: (message: string) => void
}
