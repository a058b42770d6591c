/*
 * Keeps the cached pull request data in step with the backend. Events write what the backend
 * pushes into the shared `state`, while the operations start reads, ask for a refresh or look up
 * the kept availability. Which lists and panes get loaded depends on the registered demands: these
 * name a working directory, so they are matched to projects by path, while the caches are keyed by
 * project.
 */
import { type PullRequestId, pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestDataFamily } from '@shared/pull-requests/polling.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { EventPayload } from '@shared/contract/index.ts'
import { projectScopedKey, pullRequestKey } from '@/model/app/keys.ts'
import {
  applyPullRequestPart,
  isSameRepo,
  keepPullRequestDetail,
  keepPullRequestList,
  projectsOfRepo,
  pullRequestKeys,
  updateBranchStatuses,
} from '@/model/pull-requests/cache-updates.ts'
import { keepNewer } from '@/model/pull-requests/keep-newer.ts'
import { refreshPullRequestTabLabels } from '@/model/pull-requests/tab-labels.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { PullRequestActionReads } from './actions.ts'
import { listListDemands, listPaneDemands } from './demand-registry.ts'
import type { PullRequestReadOperations, PullRequestReviewReadOperations } from './pull-request-operations.ts'
import type { PullRequestReads } from './reads.ts'
import { catchUpPullRequestData } from './signals-slice.ts'
import type { PullRequestStoreContext } from './store-context.ts'

export interface PullRequestUpdates {
  operations: Pick<
    PullRequestReadOperations,
    | 'getPullRequestAvailability'
    | 'getPullRequestListAvailability'
    | 'loadPullRequestAvailability'
    | 'loadPullRequestPollStatus'
    | 'refreshPullRequests'
    | 'reloadLoadedPullRequests'
  >
  events: NonNullable<StoreArea['events']>
}

export function createPullRequestUpdates(
  { state, getPath, invalidateReads }: PullRequestStoreContext,
  store: PullRequestReads &
    PullRequestActionReads &
    Pick<PullRequestReviewReadOperations, 'loadPullRequestViewedFiles'>,
): PullRequestUpdates {
  const { pullRequests } = state
  const { availabilityByKey, detailsByKey, listsByKey } = pullRequests
  const projectsAt = (cwd: string) => state.data.projects.filter(({ path }) => path === cwd)
  // Count the poll status events received and the poll status reads started. A read compares both
  // with its own snapshot to find out whether its reply has been overtaken.
  let pollEvents = 0
  let pollRequests = 0

  function applyDetail(detail: EventPayload<'git:pull-request'>): void {
    const { number, repoFullName } = detail.summary
    const pullId = pullRequestId({ ...detail, repoFullName, number })
    const keys = pullRequestKeys(pullId, detailsByKey, pullRequests.loadingDetailKeys)
    // The old heads are noted before the new detail is kept. Afterwards the cache could already
    // hold the new head, and the comparison below would find no change.
    const heads = new Map(keys.map(key => [key, detailsByKey[key]?.headSha]))
    for (const key of keys) keepPullRequestDetail(state, key, detail)
    updateBranchStatuses(state, detail)
    refreshPullRequestTabLabels(state, detail)
    for (const demand of listPaneDemands()) {
      if (demand.pullId !== pullId) continue
      for (const { id } of projectsAt(demand.cwd)) {
        const key = pullRequestKey(id, pullId)
        const head = heads.get(key)
        // Without an earlier head there was no cached detail under this key to compare with, so
        // nothing is reloaded for this project.
        if (!head) continue
        // Actions are reloaded even if the head is the same, but only if they were loaded before.
        if (demand.families.includes('actions') && pullRequests.actionsByKey[key])
          void store.reloadPullRequestActions(id, pullId)
        // Commits and checks are read again only if the head moved. For example, a new title
        // leaves the head at `abc` and ends here, while a push from `abc` to `def` goes on.
        if (head === detail.headSha) continue
        if (demand.families.includes('commits')) void store.loadPullRequestCommits(id, pullId)
        if (demand.families.includes('checks')) void store.loadPullRequestChecks(id, pullId)
      }
    }
  }

  function applyAvailability(availability: EventPayload<'git:pull-request-availability'>): void {
    const { filter, number, projectId, repoFullName } = availability
    // The key tells how far the record reaches: with a number and a repository it is one pull
    // request, with only a filter one list, and with neither the whole project. A number without a
    // repository falls through to the filter.
    const key =
      number && repoFullName
        ? pullRequestKey(projectId, pullRequestId({ ...availability, repoFullName, number }))
        : filter
          ? projectScopedKey(projectId, filter)
          : projectId
    keepNewer(availabilityByKey, key, availability)
    if (availability.kind === 'ok') loadMissing(projectId)
  }
  /** When the forge is available again, loads the lists and pull requests that are missing. */
  function loadMissing(projectId: string): void {
    const path = getPath(projectId)
    for (const { cwd, filter } of listListDemands()) {
      const key = projectScopedKey(projectId, filter)
      // A cached list, or one whose key is marked as loading, is skipped, so repeated `ok` events
      // don't request it again.
      if (cwd === path && !listsByKey[key] && !pullRequests.loadingListKeys.has(key))
        void store.loadPullRequests(projectId, filter)
    }
    for (const { cwd, pullId } of listPaneDemands()) {
      const key = pullRequestKey(projectId, pullId)
      if (cwd === path && !detailsByKey[key] && !pullRequests.loadingDetailKeys.has(key))
        void loadPane(projectId, cwd, pullId)
    }
  }

  const loaders: Record<
    PullRequestDataFamily,
    (projectId: string, pullId: PullRequestId) => Promise<unknown>
  > = {
    // Details are always loaded before the other parts, so there is nothing left to do.
    detail: () => Promise.resolve(),
    timeline: store.loadPullRequestTimeline,
    commits: store.loadPullRequestCommits,
    checks: store.loadPullRequestChecks,
    reviewThreads: store.loadPullRequestReviewThreads,
    // A pane that wants the diff also gets the viewed files, as they have no family of their own.
    diff: (projectId, pullId) =>
      Promise.all([
        store.loadPullRequestDiff(projectId, pullId),
        store.loadPullRequestViewedFiles(projectId, pullId),
      ]),
    actions: store.loadPullRequestActions,
  }

  // Loads the detail first and stops if there is none, then loads the families that the pane wants
  // at that moment. If the pane is gone, the list is empty and nothing more is loaded. One family
  // that fails doesn't hold up the others.
  async function loadPane(id: string, cwd: string, pullId: PullRequestId): Promise<void> {
    if (!(await store.loadPullRequest(id, pullId))) return
    // Looked up again, because the pane may have been closed meanwhile, or show another of its tabs.
    const demand = listPaneDemands().find(pane => pane.cwd === cwd && pane.pullId === pullId)
    await Promise.allSettled((demand?.families ?? []).map(family => loaders[family](id, pullId)))
  }

  return {
    operations: {
      getPullRequestAvailability: (projectId, pullId) =>
        (pullId ? availabilityByKey[pullRequestKey(projectId, pullId)] : null) ??
        availabilityByKey[projectId] ??
        null,
      getPullRequestListAvailability: (projectId, filter) =>
        availabilityByKey[projectScopedKey(projectId, filter)] ?? availabilityByKey[projectId] ?? null,
      loadPullRequestAvailability: () =>
        catchUpPullRequestData(state, 'get_pull_request_availability', applyAvailability, 'availability'),
      async loadPullRequestPollStatus() {
        if (!hasBackend()) return
        const isLatest = createStaleResultGuard(state)
        const [events, request] = [pollEvents, ++pollRequests]
        try {
          const status = await invokeBackend('get_pull_request_poll_status')
          // An event is newer than a reply that was still under way. If the read began with
          // `pollEvents` at 3 and an event has raised it to 4, the reply is dropped, and likewise
          // if a second read has started.
          if (status && isLatest() && events === pollEvents && request === pollRequests)
            pullRequests.pollStatus = status
        } catch (error) {
          console.error('[pull-requests] poll status read failed', error)
        }
      },
      async refreshPullRequests(projectId, options) {
        const cwd = getPath(projectId)
        if (!cwd) return
        const prefix = projectScopedKey(projectId, '')
        // Without given filters, they are recovered from the keys of the cached lists: the prefix
        // is the key with an empty filter, so cutting it off leaves the filter. This relies on
        // `projectScopedKey` putting the filter last.
        const filters =
          options?.filters ??
          Object.keys(listsByKey).flatMap(key =>
            key.startsWith(prefix) ? [key.slice(prefix.length) as PullRequestFilter] : [],
          )
        try {
          await invokeBackend('refresh_pull_requests', { cwd, filters: filters.length ? filters : null })
        } catch (error) {
          console.error('[pull-requests] refresh failed', error)
        }
      },
      async reloadLoadedPullRequests() {
        // Comes before the loads, so that the reads started below aren't the ones invalidated.
        invalidateReads()
        const lists = listListDemands().flatMap(({ cwd, filter }) =>
          projectsAt(cwd).map(({ id }) => store.loadPullRequests(id, filter)),
        )
        const panes = listPaneDemands().flatMap(({ cwd, pullId }) =>
          projectsAt(cwd).map(({ id }) => loadPane(id, cwd, pullId)),
        )
        await Promise.allSettled([...lists, ...panes])
      },
    },
    events: {
      'git:pull-requests'(list) {
        const kept = Object.entries(listsByKey)
          .filter(([, known]) => known.filter === list.filter && isSameRepo(known, list))
          .map(([key]) => key)
        // A list that is being loaded for the first time has no entry in `listsByKey` yet, so it
        // is found through its loading key.
        const read = projectsOfRepo(state, list)
          .map(id => projectScopedKey(id, list.filter))
          .filter(key => pullRequests.loadingListKeys.has(key))
        // A cached list that is being reloaded is found both ways, and the set keeps it from being
        // written twice.
        for (const key of new Set([...kept, ...read])) keepPullRequestList(state, key, list)
      },
      'git:pull-request': applyDetail,
      'git:pull-request-checks': checks =>
        applyPullRequestPart(state, pullRequests.checksByKey, pullRequests.loadingChecksKeys, checks),
      'git:pull-request-timeline': timeline =>
        applyPullRequestPart(state, pullRequests.timelinesByKey, pullRequests.loadingTimelineKeys, timeline),
      'git:pull-request-review-threads': threads =>
        applyPullRequestPart(
          state,
          pullRequests.reviewThreadsByKey,
          pullRequests.loadingReviewThreadKeys,
          threads,
        ),
      'git:pull-request-availability': applyAvailability,
      'git:pull-request-poll-status'(status) {
        pollEvents++
        pullRequests.pollStatus = status
      },
    },
  }
}
