/*
 * Reads pull requests from the backend into caches in the app state, and offers getters that look
 * only at those caches. A loader marks its key as loading, sends the request through the context,
 * and stores the answer in the context's publish step, so outdated answers never reach the cache.
 * It then returns what the cache holds, which may be older data if the request failed. Timeline,
 * commits, checks, review threads and diff depend on the head commit and share one loader factory.
 * File diffs and line searches aren't cached here and go straight to the caller.
 */
import { type PullRequestId, readPullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import { toFailure } from '@shared/errors.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import { markRaw } from 'vue'
import { projectScopedKey, pullRequestKey } from '@/model/app/keys.ts'
import { keepPullRequestList } from '@/model/pull-requests/cache-updates.ts'
import { keepNewer } from '@/model/pull-requests/keep-newer.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { whileLoading } from '../app/while-loading.ts'
import type {
  LoadOptions,
  PullRequestReadOperations,
  PullRequestReviewReadOperations,
} from './pull-request-operations.ts'
import type { PullRequestStoreContext } from './store-context.ts'

type PartCommand = Extract<
  CommandName,
  | 'get_pull_request_timeline'
  | 'get_pull_request_commits'
  | 'get_pull_request_checks'
  | 'get_pull_request_review_threads'
  | 'get_pull_request_diff'
>
/**
 * Describes one kind of data tied to a head commit: which command fetches it, where it is cached,
 * and how an answer is stored. The cache passed here must be the one that keep writes to, because
 * the loader returns its result from there.
 */
interface Part<N extends PartCommand, T extends object> {
  command: N
  cache: Record<string, T>
  loading: Set<string>
  /**
   * Gets only answers that aren't null, and only while the head commit is still the one the
   * request began with. It decides itself whether the answer replaces the cached value.
   */
  keep: (key: string, value: NonNullable<CommandResult<N>>) => void
  failure: string
  /** Called on failure, unless new commits have arrived since the request began. */
  fail?: (key: string, error: unknown) => void
}

export type PullRequestReads = Pick<
  PullRequestReadOperations & PullRequestReviewReadOperations,
  | 'getPullRequests'
  | 'loadPullRequests'
  | 'getPullRequest'
  | 'loadPullRequest'
  | 'bringPullRequest'
  | 'getPullRequestTimeline'
  | 'loadPullRequestTimeline'
  | 'getPullRequestCommits'
  | 'loadPullRequestCommits'
  | 'getPullRequestChecks'
  | 'loadPullRequestChecks'
  | 'rerunPullRequestCheck'
  | 'getPullRequestDiff'
  | 'getPullRequestDiffError'
  | 'loadPullRequestDiff'
  | 'loadPullRequestFileDiff'
  | 'findPullRequestLines'
  | 'getPullRequestReviewThreads'
  | 'loadPullRequestReviewThreads'
>

export function createPullRequestReads(context: PullRequestStoreContext): PullRequestReads {
  const { state } = context
  const { pullRequests } = state

  async function loadPullRequest(projectId: string, pullId: PullRequestId, { forceRefresh = false } = {}) {
    const key = pullRequestKey(projectId, pullId)
    if (context.getPath(projectId))
      await whileLoading(pullRequests.loadingDetailKeys, key, () =>
        context.read<PullRequestDetail | null>(projectId, 'detail', [pullId], {
          forceRefresh,
          read: cwd => invokeBackend('get_pull_request', { cwd, ...readPullRequestId(pullId), forceRefresh }),
          // A null answer isn't stored, so a detail that was loaded earlier stays in the cache and
          // is returned below.
          publish: detail => detail && context.keepDetail(key, detail),
        }),
      ).catch(error => console.error('[pull-requests] detail lookup failed', error))
    // Failures are logged and not thrown, so callers can't tell a fresh detail from an older one
    // by the returned value.
    return pullRequests.detailsByKey[key] ?? null
  }

  /**
   * Returns a function that loads data for the pull request's latest commit. The data is dropped if another commit has arrived
   * meanwhile.
   */
  function createPartLoader<N extends PartCommand, T extends object>(part: Part<N, T>) {
    const { command, cache, loading } = part
    return async (projectId: string, pullId: PullRequestId, { forceRefresh = false }: LoadOptions = {}) => {
      const key = pullRequestKey(projectId, pullId)
      // A function and not a constant, because the detail can be replaced while a request runs. It
      // is called once before the request and again when the answer arrives.
      const getHead = () => pullRequests.detailsByKey[key]?.headSha ?? null
      async function readOnce(): Promise<boolean> {
        const head = getHead()
        let hasMoved = false
        const ifCurrent = (then: () => void) => {
          // Example: the request began at head a1 and the detail now says b2, so the answer is
          // dropped and the next try asks for b2. If no detail was known at the start, head is
          // null, there is nothing to compare with, and the answer is accepted.
          hasMoved = head !== null && getHead() !== head
          if (!hasMoved) then()
        }
        // The head is one of the arguments that identify a request, so a load for a new commit
        // doesn't join one that is running for the old commit. A backend error is turned into a
        // value, so that it passes the same checks as a result and an outdated error isn't shown.
        await context.read<{ value: CommandResult<N> } | { error: unknown }>(
          projectId,
          command,
          [pullId, head],
          {
            forceRefresh,
            read: cwd =>
              invokeBackend(command, {
                cwd,
                ...readPullRequestId(pullId),
                forceRefresh,
              } as CommandPayload<N> & object).then(
                value => ({ value }),
                (error: unknown) => ({ error }),
              ),
            publish: answer =>
              ifCurrent(() => {
                if ('value' in answer) {
                  if (answer.value) part.keep(key, answer.value)
                } else {
                  part.fail?.(key, answer.error)
                  console.error(part.failure, answer.error)
                }
              }),
          },
        )
        // Stays false if the context dropped the answer itself, for example because the project
        // was removed. There is no reason to repeat the request then.
        return hasMoved
      }
      // If commits were pushed during the request, its result was dropped, so it is repeated.
      if (context.getPath(projectId))
        await whileLoading(loading, key, async () => {
          // The work happens in the condition, so the body is empty. If the head moves during each
          // request, the loop ends after three, and the cache keeps what it had.
          for (let tries = 0; tries < 3 && (await readOnce()); tries++);
        })
      return cache[key] ?? null
    }
  }

  const { checksByKey, commitsByKey, diffErrorsByKey, diffsByKey, reviewThreadsByKey, timelinesByKey } =
    pullRequests
  const loadPullRequestDiff = createPartLoader({
    command: 'get_pull_request_diff',
    cache: diffsByKey,
    loading: pullRequests.loadingDiffKeys,
    // Only the two commits and the number of files are compared. With the same commits, a diff of
    // 12 files is kept when 12 arrive again, but replaced when 15 arrive. Without a known diff the
    // first comparison fails, so the new one is stored.
    keep(key, diff) {
      const known = diffsByKey[key]
      const isSame =
        known?.headSha === diff.headSha &&
        known.baseSha === diff.baseSha &&
        known.files.length === diff.files.length
      // If the diff is the same as before, it isn't replaced, because all its files would be rendered again.
      if (!isSame) diffsByKey[key] = markRaw(diff)
      // A successful answer ends the error state even if the known diff was kept.
      delete diffErrorsByKey[key]
    },
    failure: '[pull-requests] get_pull_request_diff failed',
    // The diff loaded earlier isn't removed, so the cache can hold a diff and an error for the
    // same key. A message of nothing but spaces is replaced by the general text.
    fail(key, error) {
      const { message, ...failure } = toFailure(error)
      diffErrorsByKey[key] = {
        ...failure,
        message: message.trim() || 'Could not load this pull request diff.',
      }
    },
  })
  return {
    getPullRequests: (projectId, filter) =>
      pullRequests.listsByKey[projectScopedKey(projectId, filter)] ?? null,
    async loadPullRequests(projectId, filter, { forceRefresh = false } = {}) {
      const key = projectScopedKey(projectId, filter)
      if (context.getPath(projectId))
        await whileLoading(pullRequests.loadingListKeys, key, () =>
          context.read<CommandResult<'list_pull_requests'>>(projectId, 'list', [filter], {
            forceRefresh,
            read: cwd => invokeBackend('list_pull_requests', { cwd, filter, forceRefresh }),
            publish: list => list && keepPullRequestList(state, key, list),
          }),
        ).catch(error => console.error('[pull-requests] list lookup failed', error))
      return pullRequests.listsByKey[key] ?? null
    },
    getPullRequest: (projectId, pullId) =>
      pullRequests.detailsByKey[pullRequestKey(projectId, pullId)] ?? null,
    loadPullRequest,
    // Starts both loads without waiting, and does nothing if the detail is already cached. A diff
    // request that starts before the detail is known has a null head, so the arrival of the detail
    // doesn't make it drop its answer.
    bringPullRequest(projectId, pullId) {
      if (pullRequests.detailsByKey[pullRequestKey(projectId, pullId)]) return
      void loadPullRequest(projectId, pullId)
      void loadPullRequestDiff(projectId, pullId)
    },

    getPullRequestTimeline: (projectId, pullId) => timelinesByKey[pullRequestKey(projectId, pullId)] ?? null,
    loadPullRequestTimeline: createPartLoader({
      command: 'get_pull_request_timeline',
      cache: timelinesByKey,
      loading: pullRequests.loadingTimelineKeys,
      keep: (key, timeline) => keepNewer(timelinesByKey, key, timeline),
      failure: '[pull-requests] get_pull_request_timeline failed',
    }),
    getPullRequestCommits: (projectId, pullId) => commitsByKey[pullRequestKey(projectId, pullId)] ?? null,
    loadPullRequestCommits: createPartLoader({
      command: 'get_pull_request_commits',
      cache: commitsByKey,
      loading: pullRequests.loadingCommitsKeys,
      // markRaw keeps Vue from making the commits deeply reactive. Views therefore notice a change
      // only when the whole value is replaced, as here, and not when something inside it is
      // edited.
      keep: (key, commits) => (commitsByKey[key] = markRaw(commits)),
      failure: '[pull-requests] get_pull_request_commits failed',
    }),
    getPullRequestChecks: (projectId, pullId) => checksByKey[pullRequestKey(projectId, pullId)] ?? null,
    loadPullRequestChecks: createPartLoader({
      command: 'get_pull_request_checks',
      cache: checksByKey,
      loading: pullRequests.loadingChecksKeys,
      keep: (key, checks) => keepNewer(checksByKey, key, checks),
      failure: '[pull-requests] get_pull_request_checks failed',
    }),
    // Unlike the loaders, this lets errors reach the caller: requirePath throws without a folder
    // or backend, and a rejected request isn't caught.
    async rerunPullRequestCheck(projectId, pullId, target) {
      const cwd = context.requirePath(projectId)
      const checks = await invokeBackend('rerun_pull_request_check', {
        cwd,
        ...readPullRequestId(pullId),
        target,
      })
      if (!checks) return checks
      const key = pullRequestKey(projectId, pullId)
      checksByKey[key] = markRaw(checks)
      // The same checks are also shown beside the commit in lists.
      const ofCommit = projectScopedKey(projectId, pullRequests.detailsByKey[key]?.headSha ?? '')
      const { commitChecksByKey } = pullRequests
      // Only an entry that already exists is replaced. Both caches then hold the same object.
      if (commitChecksByKey[ofCommit]) commitChecksByKey[ofCommit] = checksByKey[key]
      return checks
    },

    getPullRequestDiff: (projectId, pullId) => diffsByKey[pullRequestKey(projectId, pullId)] ?? null,
    getPullRequestDiffError: (projectId, pullId) =>
      diffErrorsByKey[pullRequestKey(projectId, pullId)]?.message ?? null,
    loadPullRequestDiff,
    // Null can mean that the project has no folder here or that the request failed. Only the
    // failure is logged.
    async loadPullRequestFileDiff(projectId, pullId, path, previousPath = null) {
      const cwd = context.getPath(projectId)
      if (!cwd) return null
      try {
        return await invokeBackend('get_pull_request_file_diff', {
          cwd,
          ...readPullRequestId(pullId),
          path,
          previousPath,
        })
      } catch (error) {
        console.error('[pull-requests] file diff lookup failed', error)
        return null
      }
    },
    // A failed search gives null without a log entry, so callers must treat null as nothing found.
    async findPullRequestLines(projectId, pullId, wanted) {
      const cwd = context.getPath(projectId)
      if (!cwd) return null
      return await invokeBackend('find_pull_request_lines', {
        cwd,
        ...readPullRequestId(pullId),
        ...wanted,
      }).catch(() => null)
    },
    getPullRequestReviewThreads: (projectId, pullId) =>
      reviewThreadsByKey[pullRequestKey(projectId, pullId)] ?? null,
    loadPullRequestReviewThreads: createPartLoader({
      command: 'get_pull_request_review_threads',
      cache: reviewThreadsByKey,
      loading: pullRequests.loadingReviewThreadKeys,
      keep: (key, threads) => keepNewer(reviewThreadsByKey, key, threads),
      failure: '[pull-requests] review threads lookup failed',
    }),
  }
}
