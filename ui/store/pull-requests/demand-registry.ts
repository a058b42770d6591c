/*
 * Counts which pull request panes and lists are in use on this page and sends the combined result
 * to the backend. Acquiring or releasing changes the maps, then demandChanged runs syncDemand,
 * where a single running loop publishes the newest state. A list that equals the last one sent is
 * skipped unless a renewal or a backend restart forces it. An acquire needs a matching release, or
 * the entry keeps being renewed.
 */
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import {
  PULL_REQUEST_DATA_FAMILIES,
  PULL_REQUEST_DEMAND_RENEW_MS,
  type PullRequestDataFamily,
  type PullRequestPaneDemand,
} from '@shared/pull-requests/polling.ts'
import { type PullRequestId, readPullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { hasBackend, invokeBackend, waitForBackendCapabilities } from '@/platform/backend-bridge.ts'

interface PaneDemand {
  cwd: string
  pullId: PullRequestId
  families: Map<PullRequestDataFamily, number>
}
interface ListDemand {
  cwd: string
  filter: PullRequestFilter
  count: number
}

// Registry for the whole page, because the backend gets a single list of the pull requests that all components need.
const panes = new Map<string, PaneDemand>()
const lists = new Map<string, ListDemand>()
let published: string | null = null
let isSyncWanted = false
let isForced = false
let running: Promise<void> | null = null
let renewal: ReturnType<typeof setInterval> | undefined

/**
 * The JSON array keeps the two parts apart, so a folder and an id can't run together into the key
 * of another pair.
 */
const keyOf = (cwd: string, what: string) => JSON.stringify([cwd, what])

export function listPaneDemands(): (Pick<PaneDemand, 'cwd' | 'pullId'> & {
  families: PullRequestDataFamily[]
})[] {
  // Sorted so that the same demands give the same JSON text in whatever order they were acquired;
  // publishDemand compares that text.
  return [...panes.values()]
    .map(({ cwd, pullId, families }) => ({ cwd, pullId, families: [...families.keys()].toSorted() }))
    .toSorted((a, b) => a.cwd.localeCompare(b.cwd) || a.pullId.localeCompare(b.pullId))
}
export function listListDemands(): { cwd: string; filter: PullRequestFilter }[] {
  return [...lists.values()].map(({ cwd, filter }) => ({ cwd, filter }))
}

/** Tells the backend which pull requests this page needs. Calls at the same time share one request. */
function syncDemand(): Promise<void> {
  isSyncWanted = true
  running ??= Promise.resolve()
    .then(publishDemand)
    .finally(() => {
      running = null
      // A change can arrive after the loop has ended, or during a request that failed. It joined
      // this run, so a new one has to start for it.
      if (isSyncWanted) void syncDemand()
    })
  return running
}
async function publishDemand(): Promise<void> {
  while (isSyncWanted) {
    // Cleared before the maps are read: a change during the awaits below sets it again and causes
    // another round.
    isSyncWanted = false
    if (!hasBackend()) return
    await waitForBackendCapabilities()
    // The wait can take a while, so the backend may be gone by now.
    if (!hasBackend()) return
    const demand = {
      panes: listPaneDemands().map(({ pullId, ...demand }): PullRequestPaneDemand => ({
        ...demand,
        ...readPullRequestId(pullId),
      })),
      assignedCwds: [
        ...new Set(listListDemands().flatMap(({ cwd, filter }) => (filter === 'assigned' ? cwd : []))),
      ].toSorted(),
    }
    const text = JSON.stringify(demand)
    if (text === published && !isForced) continue
    // Reset before the request, so that a renewal that falls due meanwhile isn't lost.
    isForced = false
    try {
      await invokeBackend('set_pull_request_demand', demand)
      published = text
    } catch (error) {
      // The list may or may not have arrived, so it must be sent again even if it doesn't change.
      published = null
      console.error('[pull-requests] demand publication failed', error)
      return
    }
  }
}

/**
 * The timer runs while at least one pane or list is held. The last release stops it, but still
 * publishes the now empty demand.
 */
function demandChanged(): void {
  if (!panes.size && !lists.size) {
    clearInterval(renewal)
    renewal = undefined
  } else
    renewal ??= setInterval(() => {
      isForced = true
      void syncDemand()
    }, PULL_REQUEST_DEMAND_RENEW_MS)
  void syncDemand()
}

export function acquirePullRequestPaneDemand(
  cwd: string,
  pullId: PullRequestId,
  families: readonly PullRequestDataFamily[] = PULL_REQUEST_DATA_FAMILIES,
): void {
  if (!families.length) return
  const key = keyOf(cwd, pullId)
  const demand = panes.get(key) ?? { cwd, pullId, families: new Map() }
  panes.set(key, demand)
  // The Set makes a family named twice in one call count once, as in the release. Two panes with
  // the same family bring it to 2; the first release leaves 1, the second removes it.
  for (const family of new Set(families)) demand.families.set(family, (demand.families.get(family) ?? 0) + 1)
  demandChanged()
}
export function releasePullRequestPaneDemand(
  cwd: string,
  pullId: PullRequestId,
  families: readonly PullRequestDataFamily[] = PULL_REQUEST_DATA_FAMILIES,
): void {
  const key = keyOf(cwd, pullId)
  const demand = panes.get(key)
  if (!demand) return
  for (const family of new Set(families)) {
    const left = (demand.families.get(family) ?? 0) - 1
    if (left > 0) demand.families.set(family, left)
    else demand.families.delete(family)
  }
  if (!demand.families.size) panes.delete(key)
  demandChanged()
}

export function acquirePullRequestListDemand(cwd: string, filter: PullRequestFilter): () => void {
  const key = keyOf(cwd, filter)
  const demand = lists.get(key) ?? { cwd, filter, count: 0 }
  lists.set(key, demand)
  demand.count++
  demandChanged()
  let isHeld = true
  return () => {
    // A second call must not take away the count of another holder.
    if (!isHeld) return
    isHeld = false
    if (!--demand.count) lists.delete(key)
    demandChanged()
  }
}

/** Call after a restart of the backend, which has forgotten what this page needs. Never rejects. */
export async function reregisterPullRequestPanes(): Promise<void> {
  published = null
  isForced = true
  await syncDemand()
}
