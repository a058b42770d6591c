import { isDefaultForgeRef } from '@shared/forge-refs.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { PULL_REQUEST_FILTERS, type PullRequestFilter } from '@shared/pull-requests/filters.ts'
import { onScopeDispose, watch } from 'vue'
import { projectScopedKey } from '@/model/app/keys.ts'
import { createRateBudget } from '@/model/explorer/rate-budget.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { state } from '../app/state.ts'
import { acquirePullRequestListDemand } from '../pull-requests/demand-registry.ts'
import { usePullRequests } from '../pull-requests/pull-requests-area.ts'

/** How many requests a reload of a project's lists costs. The list of open pull requests is cheap, so it isn't counted. */
const PULL_REQUEST_REFRESH_COST = PULL_REQUEST_FILTERS.length - 1
const BUDGET = { limit: 30, windowMs: 60_000 }
const REVALIDATE_AFTER_MS = 30_000

export interface PullRequestLoading {
  /** Reloads the lists from the forges. Returns false if the limit of a forge or of this panel is used up. */
  forceRefresh: () => boolean
  retryDiscovery: (projectId: string) => void
  retryList: (projectId: string, filter: PullRequestFilter) => Promise<unknown>
  revalidate: () => Promise<void>
}

/** Loads the pull requests of expanded projects, and keeps them up to date while the panel is visible. */
export function useExplorerPullRequestLoading(options: {
  projects: () => readonly Project[]
  expandedProjectIds: () => readonly string[]
  isEnabled: () => boolean
}): PullRequestLoading {
  const { getPullRequestListAvailability, loadPullRequests, resolveForgeRepo } = usePullRequests()
  const budget = createRateBudget(BUDGET)
  const resolved = new Set<string>()
  const requested = new Set<string>()
  let releases: (() => void)[] = []
  const expanded = () => [...new Set(options.expandedProjectIds())]

  function resolve({ id }: Pick<Project, 'id'>): Promise<unknown> | undefined {
    if (resolved.has(id)) return undefined
    resolved.add(id)
    return resolveForgeRepo(id)
  }
  async function request(projectId: string, filter: PullRequestFilter): Promise<void> {
    const key = projectScopedKey(projectId, filter)
    if (requested.has(key)) return
    requested.add(key)
    if (!(await loadPullRequests(projectId, filter))) requested.delete(key)
  }
  const requestAll = () => expanded().flatMap(id => PULL_REQUEST_FILTERS.map(filter => request(id, filter)))

  function release(): void {
    for (const end of releases) end()
    releases = []
  }
  onScopeDispose(release)
  // When a project is collapsed, its lists are forgotten. They are loaded again when it is expanded.
  watch(
    () => {
      const ids = options.isEnabled() ? expanded() : []
      return JSON.stringify(ids.map(id => [id, state.data.projects.find(one => one.id === id)?.path]))
    },
    text => {
      const wanted = JSON.parse(text) as [string, string | undefined][]
      for (const key of requested)
        if (!wanted.some(([id]) => key.startsWith(projectScopedKey(id, '')))) requested.delete(key)
      const old = releases
      releases = wanted.flatMap(([, path]) =>
        path ? PULL_REQUEST_FILTERS.map(filter => acquirePullRequestListDemand(path, filter)) : [],
      )
      for (const end of old) end()
    },
    { immediate: true },
  )
  watch(
    () =>
      options.isEnabled() &&
      options
        .projects()
        .map(({ id }) => id)
        .join('\n'),
    isWanted => isWanted && options.projects().forEach(resolve),
    { immediate: true },
  )
  watch(
    () => options.isEnabled() && expanded().join('\n'),
    isWanted => isWanted && void Promise.all(requestAll()),
    { immediate: true },
  )

  const retryList = (projectId: string, filter: PullRequestFilter) => {
    requested.add(projectScopedKey(projectId, filter))
    return loadPullRequests(projectId, filter, { forceRefresh: true })
  }
  return {
    retryList,
    retryDiscovery(id) {
      resolved.delete(id)
      void resolve({ id })
    },
    forceRefresh() {
      const ids = expanded()
      const isLimited = ids.some(id =>
        PULL_REQUEST_FILTERS.some(filter => {
          const known = getPullRequestListAvailability(id, filter)
          return known?.kind === 'rateLimited' && (known.retryAtMs ?? Infinity) > Date.now()
        }),
      )
      const { forgeRepoByProjectId } = state.pullRequests
      const cost =
        PULL_REQUEST_REFRESH_COST * ids.filter(id => isDefaultForgeRef(forgeRepoByProjectId[id] ?? {})).length
      if (!ids.length || isLimited || (cost > 0 && !budget.tryConsume(cost))) return false
      for (const id of ids) for (const filter of PULL_REQUEST_FILTERS) void retryList(id, filter)
      return true
    },
    async revalidate() {
      resolved.clear()
      requested.clear()
      await Promise.allSettled([...options.projects().map(resolve), ...requestAll()])
    },
  }
}

/** Loads a panel's data again when the panel is opened or the window gets the focus, but at most every 30 seconds. */
export function useExplorerPanelActivationRefresh(
  isActive: () => boolean,
  refresh: () => Promise<unknown>,
): void {
  let isRunning = false
  let startedAt = -Infinity
  function attempt(): void {
    if (!isActive() || isRunning || Date.now() - startedAt < REVALIDATE_AFTER_MS) return
    isRunning = true
    startedAt = Date.now()
    refresh()
      .catch((error: unknown) => console.error('Failed to refresh pull requests:', error))
      .finally(() => (isRunning = false))
  }
  watch(isActive, isNow => isNow && attempt())
  onScopeDispose(getActivePlatformAdapter().window.onFocusChanged(focused => focused && attempt()))
}
