import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { keepPullRequestDetail } from '@/model/pull-requests/cache-updates.ts'
import { refreshPullRequestTabLabels } from '@/model/pull-requests/tab-labels.ts'
import { hasBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard, getBackendGenerationKey } from '../app/stale-results.ts'
import { createSupersedingReader } from '../app/superseding-reader.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'

export interface PullRequestStoreContext {
  state: AppState
  /** Returns the project's folder. Null without a backend, or if the project doesn't exist. */
  getPath: (projectId: string) => string | null
  requirePath: (projectId: string) => string
  /** Stores the current state of a pull request, and updates lists and tab labels that show it. */
  keepDetail: (key: string, detail: PullRequestDetail) => void
  /** Runs a request. If one with the same name, project and arguments is running, that one is used. */
  read: <T>(projectId: string, name: string, args: unknown[], request: PullRequestRead<T>) => Promise<void>
  /** Call when the results of the project's running requests are no longer valid. They are then ignored. */
  forgetReads: (projectId: string) => void
  invalidateReads: () => void
}
export interface PullRequestRead<T> {
  /** Requests new data from the forge. Doesn't share a running request, which may be answered from the backend's cache. */
  forceRefresh?: boolean
  read: (cwd: string) => Promise<T>
  /** Stores the result. Not called if the result is no longer needed. */
  publish: (value: T) => void
}

export function createPullRequestStoreContext(
  state: AppState,
  store: Pick<ProjectResolvers, 'getProjectById'>,
): PullRequestStoreContext {
  const reader = createSupersedingReader()
  /** By project, a number that changes when the project is removed. If the project is added again, older results aren't used. */
  const tokens = new Map<string, number>()
  const forced = new Map<string, object>()
  let lastToken = 0

  const getPath = (projectId: string) => (hasBackend() && store.getProjectById(projectId)?.path) || null
  return {
    state,
    getPath,
    keepDetail(key, detail) {
      keepPullRequestDetail(state, key, detail)
      refreshPullRequestTabLabels(state, detail)
    },
    requirePath(projectId) {
      const path = store.getProjectById(projectId)?.path
      if (!path) throw new Error('This project is not available on this device.')
      if (!hasBackend()) throw new Error("Orvo's backend is being restarted. Try again in a moment.")
      return path
    },
    async read(projectId, name, args, { forceRefresh, read, publish }) {
      const path = getPath(projectId)
      if (!path) return
      const token = tokens.get(projectId) ?? ++lastToken
      tokens.set(projectId, token)
      const key = [getBackendGenerationKey(state), token, path, name, ...args]
      const id = JSON.stringify(key)
      const mark = {}
      if (forceRefresh && !forced.has(id)) {
        reader.invalidate(key)
        forced.set(id, mark)
      }
      const isLatest = createStaleResultGuard(state)
      const isActive = () =>
        isLatest() && tokens.get(projectId) === token && store.getProjectById(projectId)?.path === path
      try {
        await reader.run(key, {
          read: () => read(path),
          publish: value => isActive() && publish(value),
          isActive,
        })
      } finally {
        if (forced.get(id) === mark) forced.delete(id)
      }
    },
    forgetReads: projectId => void tokens.delete(projectId),
    invalidateReads() {
      tokens.clear()
      reader.clear()
      forced.clear()
    },
  }
}
