/*
 * Looks up the forge repository of a project through the backend and keeps result and error in the
 * shared state. In that state, undefined means not determined yet and null means no repository.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { ForgeRepoOperations } from './pull-request-operations.ts'
import type { PullRequestStoreContext } from './store-context.ts'

export function createForgeRepositories({ state, getPath }: PullRequestStoreContext): ForgeRepoOperations {
  const { forgeRepoByProjectId: repos, forgeRepoErrorByProjectId: errors } = state.pullRequests
  const flights = new Map<string, Promise<void>>()

  async function resolve(projectId: string, cwd: string): Promise<void> {
    // If the project's path changes during the lookup, the outcome belongs to the old folder and
    // is dropped.
    const isCurrent = () => getPath(projectId) === cwd
    try {
      const repo = await invokeBackend('resolve_forge_repo', { cwd })
      if (!isCurrent()) return
      repos[projectId] = repo
      delete errors[projectId]
    } catch (error) {
      console.error('[pull-requests] repository lookup failed', error)
      if (isCurrent())
        errors[projectId] = toErrorMessage(error).trim() || 'Could not read this project’s remote.'
    }
  }
  return {
    getForgeRepo: projectId => repos[projectId],
    getForgeRepoError: projectId => errors[projectId] ?? null,
    async resolveForgeRepo(projectId) {
      const cwd = getPath(projectId)
      if (cwd) {
        const id = JSON.stringify([projectId, cwd])
        // Simultaneous calls share one lookup. The path is part of the key, so a moved project
        // gets its own.
        const flight = flights.get(id) ?? resolve(projectId, cwd).finally(() => flights.delete(id))
        flights.set(id, flight)
        await flight
      } else if (repos[projectId] === undefined) repos[projectId] = null
      // After a failed lookup this is still the repository found earlier, if there was one.
      return repos[projectId] ?? null
    },
  }
}
