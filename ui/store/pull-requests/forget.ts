import { type ForgeFields, isSameForge } from '@shared/forge-refs.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { projectScopedKey, pullRequestKeyBase } from '@/model/app/keys.ts'

type State = Pick<AppState, 'data' | 'explorer' | 'pullRequests'>

/**
 * Whether a cache key belongs to the project. Keys of pull requests begin with the project's id and "#", those of lists with its
 * id and ":".
 */
const isOfProject = (key: string, projectId: string) =>
  key === projectId || [projectScopedKey(projectId, ''), `${projectId}#`].some(start => key.startsWith(start))

function forgetCaches({ explorer, pullRequests }: State, isForgotten: (key: string) => boolean): void {
  const { createModal, forgeCapabilitiesByCwd, forgeRepoByProjectId, forgeRepoErrorByProjectId, ...caches } =
    pullRequests
  for (const cache of Object.values(caches))
    if (cache instanceof Set) {
      for (const key of cache) if (isForgotten(key)) cache.delete(key)
    } else if (cache && cache !== caches.pollStatus)
      for (const key of Object.keys(cache))
        if (isForgotten(key)) delete (cache as Record<string, unknown>)[key]
  const { panelChipSnooze } = explorer
  panelChipSnooze.pullRequestKeys = panelChipSnooze.pullRequestKeys.filter(key => !isForgotten(key))
}

/**
 * Deletes everything that was loaded with a forge's account; without `origin`, with any account. Which repositories the projects
 * belong to isn't deleted.
 */
export function forgetForgePullRequests(state: State, origin?: ForgeFields | null): void {
  if (!origin) return forgetCaches(state, () => true)
  const { forgeRepoByProjectId } = state.pullRequests
  const projectIds = state.data.projects
    .map(({ id }) => id)
    .filter(id => isSameForge(forgeRepoByProjectId[id] ?? {}, origin))
  forgetCaches(state, key => projectIds.some(id => isOfProject(key, id)))
}

export function forgetProjectPullRequests(state: State, projectId: string): void {
  const { forgeRepoByProjectId, forgeRepoErrorByProjectId } = state.pullRequests
  delete forgeRepoByProjectId[projectId]
  delete forgeRepoErrorByProjectId[projectId]
  forgetCaches(state, key => isOfProject(key, projectId))
  const viewed = state.explorer.pullRequestLastViewedAt ?? {}
  for (const key of Object.keys(viewed)) if (pullRequestKeyBase(key) === projectId) delete viewed[key]
}
