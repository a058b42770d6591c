import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend } from '@/platform/backend-bridge.ts'
import { type FailureOptions, recordError } from '../app/app-log.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { whileLoading } from '../app/while-loading.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'

/** What a read of a project belongs to. */
export interface GitReadScope {
  path: string
  key: readonly unknown[]
  /** For what outlasts our commands. */
  placeKey: readonly unknown[]
  /** False once the project changed, moved or went, or another backend answers. */
  current: () => boolean
  /** The same, but for changes: what a commit holds is the same after them. */
  isSamePlace: () => boolean
}

/** What the parts of the git store share. */
export interface GitStoreContext {
  state: AppState
  store: Pick<ProjectResolvers, 'getProjectById'>
  /** Null when there is nothing to read from. */
  captureScope: (projectId: string) => GitReadScope | null
  /** Reads of the project that are running stop being current. */
  invalidateGitProjectReads: (projectId: string) => void
  fail: (error: unknown, options?: FailureOptions) => void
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
    whileLoading,
  }
}
