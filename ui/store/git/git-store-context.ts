import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend } from '@/platform/backend-bridge.ts'
import { type FailureOptions, recordError } from '../app/app-log.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { whileLoading } from '../app/while-loading.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'

/** State at the time of a request, to tell later whether the result is still valid. */
export interface GitReadScope {
  path: string
  key: readonly unknown[]
  /** Like `key`, but our own git commands don't change it. */
  placeKey: readonly unknown[]
  /** Whether the result is still valid: false once the project was changed, moved or removed, or the backend restarted. */
  current: () => boolean
  /** Like `current`, but stays true after changes in the project. For data that never changes, such as commits. */
  isSamePlace: () => boolean
}

export interface GitStoreContext {
  state: AppState
  store: Pick<ProjectResolvers, 'getProjectById'>
  /** Records the state at the start of a read. Null without a backend, or if the project is gone. */
  captureScope: (projectId: string) => GitReadScope | null
  invalidateGitProjectReads: (projectId: string) => void
  fail: (error: unknown, options?: FailureOptions) => void
  /** Removes the notice of an earlier failure, when the same has succeeded now. `what` is the beginning of that notice. */
  forgetFailure: (what: string) => void
  whileLoading: typeof whileLoading
}

export function createGitStoreContext(
  state: AppState,
  store: Pick<ProjectResolvers, 'getProjectById'>,
): GitStoreContext {
  const invalidations = new Map<string, number>()

  return {
    state,
    store,
    captureScope(projectId) {
      const path = store.getProjectById(projectId)?.path
      if (!path || !hasBackend()) return null
      const { generation } = state.backendHealth
      const count = invalidations.get(projectId) ?? 0
      const isCurrent = createStaleResultGuard(state)
      const isSamePlace = () => isCurrent() && store.getProjectById(projectId)?.path === path
      return {
        path,
        key: [generation, projectId, count, path],
        placeKey: [generation, projectId, path],
        current: () => isSamePlace() && (invalidations.get(projectId) ?? 0) === count,
        isSamePlace,
      }
    },
    invalidateGitProjectReads: projectId =>
      void invalidations.set(projectId, (invalidations.get(projectId) ?? 0) + 1),
    fail: (error, options) => recordError(state, 'git', error, options),
    forgetFailure(what) {
      if (state.error.startsWith(what)) state.error = ''
    },
    whileLoading,
  }
}
