import { toErrorMessage } from '@shared/errors.ts'
import { forgeDisplayName, nonDefaultForgeFields } from '@shared/forge-refs.ts'
import type { ForgeOrigin, ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import { computed, type ComputedRef, type MaybeRefOrGetter, toValue } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { createSharedCalls } from '../app/shared-calls.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { state as appState } from '../app/state.ts'

export interface ForgeRepoResolver {
  /** Null where a project is on no known forge, undefined until that is known. */
  getForgeRepo: (projectId: string) => ForgeRepo | null | undefined
  getRepoFullName: (projectId: string) => string | null | undefined
  getForgeRepoError: (projectId: string) => string | null
  /** Asks the project's remote. Callers at the same time share one question. */
  resolveForgeRepo: (projectId: string) => Promise<ForgeRepo | null>
}

export function createForgeRepoResolver(state: AppState): ForgeRepoResolver {
  const { forgeRepoByProjectId: repos, forgeRepoErrorByProjectId: errors } = state.pullRequests
  const calls = createSharedCalls<ForgeRepo | null>()
  onAppStateReset(state, calls.forget, { detached: true })

  const findPath = (projectId: string) => state.data.projects.find(({ id }) => id === projectId)?.path
  async function resolve(projectId: string, cwd: string): Promise<ForgeRepo | null> {
    const isCurrent = createStaleResultGuard(state)
    try {
      const repo = await invokeBackend('resolve_forge_repo', { cwd })
      // It may have been removed, or moved, meanwhile.
      if (!isCurrent() || findPath(projectId) !== cwd) return null
      repos[projectId] = repo
      delete errors[projectId]
    } catch (error) {
      if (!isCurrent()) return null
      console.warn('[pull-requests] repository lookup failed', error)
      errors[projectId] = toErrorMessage(error) || 'Could not read this project’s remote.'
    }
    return repos[projectId] ?? null
  }

  return {
    getForgeRepo: projectId => repos[projectId],
    getRepoFullName(projectId) {
      const repo = repos[projectId]
      return repo ? repo.repoFullName : repo
    },
    getForgeRepoError: projectId => errors[projectId] ?? null,
    resolveForgeRepo(projectId) {
      const path = findPath(projectId)
      if (!path || !hasBackend()) return Promise.resolve((repos[projectId] ??= null))
      return calls.share(projectId, () => resolve(projectId, path))
    },
  }
}

type ProjectId = MaybeRefOrGetter<string | null | undefined>
const findRepo = (projectId: ProjectId) =>
  appState.pullRequests.forgeRepoByProjectId[toValue(projectId) ?? ''] ?? null

/** The forge that a project is on; null when it has none, or that isn't known yet. */
export function useProjectForgeOrigin(projectId: ProjectId): ComputedRef<ForgeOrigin | null> {
  return computed(() => {
    const repo = findRepo(projectId)
    return repo && { forge: repo.forge, instance: repo.instance }
  })
}
/** What people call the forge that a project is on. */
export function projectForgeLabel(projectId: ProjectId): string {
  return forgeDisplayName(findRepo(projectId))
}
/** Names the forge in a pane's binding that names none, where it isn't the default one. */
export function withProjectForgeOrigin<
  Binding extends { projectId: string; forge?: string | null; instance?: string | null },
>({ pullRequests }: Pick<AppState, 'pullRequests'>, binding: Binding): Binding {
  if (binding.forge || binding.instance) return binding
  const fields = nonDefaultForgeFields(pullRequests.forgeRepoByProjectId[binding.projectId])
  return fields.forge ? { ...binding, ...fields } : binding
}
