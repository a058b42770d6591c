import { type ForgeFields, isSameForge } from '@shared/forge-refs.ts'
import type {
  PullRequestDetail,
  PullRequestLabel,
  PullRequestList,
  PullRequestMetadataOptions,
  PullRequestSummary,
} from '@shared/pull-requests/records.ts'
import type { ReactionContent, ReactionTarget } from '@shared/pull-requests/reactions.ts'
import { type PullRequestId, pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { markRaw } from 'vue'
import type { AppState } from '../app/app-state.ts'
import { pullRequestKey } from '../app/keys.ts'
import {
  adjustReactionSummary,
  type ReactionsUpdate,
  updateThreadReactions,
  updateTimelineReactions,
} from './review/reactions.ts'
import { type Dated, keepNewer } from './keep-newer.ts'
import { isPullRequestOpen, mergePullRequestSummary } from './summaries.ts'

type State = Pick<AppState, 'pullRequests'>
type Undo = () => void

/** Replaces a cached record at once. The returned undo does nothing if the record was replaced again meanwhile. */
function patch<T extends object>(cache: Record<string, T>, key: string, update: (kept: T) => T): Undo {
  const before = cache[key]
  const after = before && update(before)
  if (!after || after === before) return () => {}
  cache[key] = markRaw(after)
  return () => {
    if (cache[key] === after) cache[key] = before
  }
}

/** Caches a pull request and updates its summary in all cached lists. A closed one is removed from them. */
export function keepPullRequestDetail({ pullRequests }: State, key: string, detail: PullRequestDetail): void {
  const before = pullRequests.detailsByKey[key]
  if (!keepNewer(pullRequests.detailsByKey, key, detail)) return
  // Checks belong to a commit. Those of the former one would let a broken commit look ready to merge.
  if (before && before.headSha !== detail.headSha) delete pullRequests.checksByKey[key]
  const { summary } = detail
  const isOpen = isPullRequestOpen(summary)
  for (const [listKey, list] of Object.entries(pullRequests.listsByKey)) {
    const index = list.pullRequests.findIndex(({ htmlUrl }) => htmlUrl === summary.htmlUrl)
    const known = list.pullRequests[index]
    if (!known) continue
    pullRequests.listsByKey[listKey] = markRaw({
      ...list,
      pullRequests: isOpen
        ? list.pullRequests.with(index, mergePullRequestSummary(known, summary))
        : list.pullRequests.toSpliced(index, 1),
    })
  }
}
/** Updates a pull request in the cached statuses of its branches. After its merge, a branch with later commits needs a new one. */
export function updateBranchStatuses({ pullRequests }: State, detail: PullRequestDetail): void {
  const { fetchedAtMs, summary: pullRequest } = detail
  for (const [key, status] of Object.entries(pullRequests.branchStatusesByKey))
    if (status.pullRequest?.htmlUrl === pullRequest.htmlUrl)
      keepNewer(pullRequests.branchStatusesByKey, key, { ...status, pullRequest, fetchedAtMs })
}
/** Caches a list. It keeps `unresolvedThreads` of the former list, which only the details of an opened pull request contain. */
export function keepPullRequestList({ pullRequests }: State, key: string, list: PullRequestList): void {
  const before = pullRequests.listsByKey[key]?.pullRequests ?? []
  const known = new Map(before.map(({ number, unresolvedThreads }) => [number, unresolvedThreads]))
  keepNewer(pullRequests.listsByKey, key, {
    ...list,
    pullRequests: list.pullRequests.map(one => ({
      ...one,
      unresolvedThreads: one.unresolvedThreads ?? known.get(one.number),
    })),
  })
}
export function patchPullRequestDetail(
  { pullRequests }: State,
  projectId: string,
  pullId: PullRequestId,
  update: (detail: PullRequestDetail) => PullRequestDetail,
): Undo {
  return patch(pullRequests.detailsByKey, pullRequestKey(projectId, pullId), update)
}
export function applyPullRequestLabels(
  summary: PullRequestSummary,
  names: readonly string[],
  options: Pick<PullRequestMetadataOptions, 'labels'> | null | undefined,
): PullRequestSummary {
  const known = new Map(
    [...(options?.labels ?? []), ...summary.labels].map(({ name, color }) => [name, color]),
  )
  return {
    ...summary,
    labels: names.map((name): PullRequestLabel => ({ name, color: known.get(name) ?? '' })),
  }
}

/** Adds what a search at the forge has found to the people and labels that are known already. */
export function joinMetadataOptions(
  known: PullRequestMetadataOptions,
  found: PullRequestMetadataOptions,
): PullRequestMetadataOptions {
  const join = <T>(one: readonly T[], other: readonly T[], nameOf: (item: T) => string) => [
    ...new Map([...one, ...other].map(item => [nameOf(item), item])).values(),
  ]
  return {
    labels: join(known.labels, found.labels, ({ name }) => name),
    assignees: join(known.assignees, found.assignees, ({ login }) => login),
    reviewers: join(known.reviewers, found.reviewers, ({ login }) => login),
  }
}

function patchReactions(
  { pullRequests }: State,
  projectId: string,
  pullId: PullRequestId,
  target: ReactionTarget,
  update: ReactionsUpdate,
): Undo {
  const key = pullRequestKey(projectId, pullId)
  return target.kind === 'reviewComment'
    ? patch(pullRequests.reviewThreadsByKey, key, kept => updateThreadReactions(kept, target, update))
    : patch(pullRequests.timelinesByKey, key, kept => updateTimelineReactions(kept, target, update))
}
export function toggleReactionOptimistically(
  state: State,
  projectId: string,
  pullId: PullRequestId,
  target: ReactionTarget,
  content: ReactionContent,
  added: boolean,
): Undo {
  return patchReactions(state, projectId, pullId, target, summary =>
    adjustReactionSummary(summary, content, added ? 1 : -1),
  )
}
/** Replaces a target's reactions with those that the forge returned. */
export function applyReactionSummary(
  state: State,
  projectId: string,
  pullId: PullRequestId,
  { target, summary }: { target: ReactionTarget; summary: ReturnType<ReactionsUpdate> },
): void {
  patchReactions(state, projectId, pullId, target, () => summary)
}

/** The keys under which projects have something of the pull request, in any of these caches. */
export const pullRequestKeys = (
  pullId: PullRequestId,
  ...caches: readonly (Readonly<Record<string, unknown>> | ReadonlySet<string>)[]
): string[] => {
  const keys = caches.flatMap(cache => (cache instanceof Set ? [...cache] : Object.keys(cache)))
  return [...new Set<string>(keys)].filter(key => key.endsWith(`#${pullId}`))
}

/** Data of one pull request from a backend event, such as its checks or timeline. */
export interface PullRequestPart extends Dated, ForgeFields {
  repoFullName: string
  number: number
}
type OfRepo = ForgeFields & { repoFullName: string }
export const isSameRepo = (repo: OfRepo | null | undefined, other: OfRepo) =>
  !!repo && repo.repoFullName === other.repoFullName && isSameForge(repo, other)
export const projectsOfRepo = ({ pullRequests }: State, repo: OfRepo): string[] =>
  Object.entries(pullRequests.forgeRepoByProjectId).flatMap(([id, known]) =>
    isSameRepo(known, repo) ? id : [],
  )
/**
 * Updates the cached data of a pull request in every project that shows it. Uncached data is only added if the pull request
 * itself is cached, or while a request for the data is running: the event may be newer than the request's answer.
 */
export function applyPullRequestPart<T extends PullRequestPart>(
  state: State,
  cache: Record<string, T>,
  loading: ReadonlySet<string>,
  update: T,
): void {
  if (!update.repoFullName || !update.number) return
  for (const key of pullRequestKeys(pullRequestId(update), cache, loading, state.pullRequests.detailsByKey))
    keepNewer(cache, key, update)
}

export function moveToEnd<T>(list: readonly T[], item: T, present: boolean): T[] {
  const others = list.filter(other => other !== item)
  return present ? [...others, item] : others
}
