import { readPullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { markRaw } from 'vue'
import { pullRequestKey } from '@/model/app/keys.ts'
import { moveToEnd } from '@/model/pull-requests/cache-updates.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import type {
  PullRequestReviewReadOperations,
  PullRequestWriteOperations,
} from './pull-request-operations.ts'
import type { PullRequestStoreContext } from './store-context.ts'

export type PullRequestViewedFilesOperations = Pick<
  PullRequestReviewReadOperations & PullRequestWriteOperations,
  'getPullRequestViewedFiles' | 'loadPullRequestViewedFiles' | 'setPullRequestFileViewed'
>

interface Mark {
  viewed: boolean
  /** The request that sends the mark to the forge. Null once the forge has answered. */
  sending: Promise<unknown> | null
}

export function createPullRequestViewedFiles({
  state,
  getPath,
  requirePath,
}: PullRequestStoreContext): PullRequestViewedFilesOperations {
  const { viewedFilesByKey } = state.pullRequests
  const flights = new Map<string, Promise<void>>()
  /**
   * By pull request, the files that were just marked as viewed or unviewed. The reply to a running request may lack these marks.
   */
  const marks = new Map<string, Map<string, Mark>>()

  const mark = (key: string, path: string, viewed: boolean) => {
    const known = viewedFilesByKey[key]
    if (known)
      viewedFilesByKey[key] = markRaw({ ...known, viewedPaths: moveToEnd(known.viewedPaths, path, viewed) })
  }
  /**
   * Forgets marks that the forge has received. Not while the viewed files are being requested, as that request may have begun
   * earlier.
   */
  function forgetSent(key: string): void {
    const own = marks.get(key)
    if (!own || flights.has(key)) return
    for (const [path, { sending }] of own) if (!sending) own.delete(path)
    if (!own.size) marks.delete(key)
  }
  return {
    getPullRequestViewedFiles: (projectId, pullId) =>
      viewedFilesByKey[pullRequestKey(projectId, pullId)] ?? null,
    async loadPullRequestViewedFiles(projectId, pullId, { forceRefresh = false } = {}) {
      const cwd = getPath(projectId)
      const key = pullRequestKey(projectId, pullId)
      if (!cwd) return viewedFilesByKey[key] ?? null
      const isLatest = createStaleResultGuard(state)
      const read = async () => {
        try {
          const viewed = await invokeBackend('get_pull_request_viewed_files', {
            cwd,
            ...readPullRequestId(pullId),
            forceRefresh,
          })
          if (!viewed || !isLatest() || getPath(projectId) !== cwd || flights.get(key) !== flight) return
          viewedFilesByKey[key] = markRaw(viewed)
          for (const [path, { viewed: isViewed }] of marks.get(key) ?? []) mark(key, path, isViewed)
        } catch (error) {
          console.error('[pull-requests] viewed files lookup failed', error)
        } finally {
          if (flights.get(key) === flight) flights.delete(key)
          forgetSent(key)
        }
      }
      let flight = forceRefresh ? undefined : flights.get(key)
      if (!flight) {
        flight = Promise.resolve().then(read)
        flights.set(key, flight)
      }
      await flight
      return viewedFilesByKey[key] ?? null
    },
    async setPullRequestFileViewed(projectId, pullId, path, viewed, commitId) {
      const cwd = requirePath(projectId)
      const key = pullRequestKey(projectId, pullId)
      mark(key, path, viewed)
      const own = marks.get(key) ?? new Map<string, Mark>()
      marks.set(key, own)
      // Marks of the same file are sent one after another, because two at once might arrive in the wrong order.
      const earlier = own.get(path)?.sending
      const send = async () => {
        await earlier?.catch(() => {})
        await invokeBackend('set_pull_request_file_viewed', {
          cwd,
          ...readPullRequestId(pullId),
          path,
          viewed,
          commitId,
        })
      }
      const sent: Mark = { viewed, sending: send() }
      own.set(path, sent)
      try {
        await sent.sending
      } finally {
        sent.sending = null
        forgetSent(key)
      }
    },
  }
}
