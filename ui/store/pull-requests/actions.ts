/*
 * Loads the possible actions and the metadata options of pull requests and keeps both in the app
 * state. Each of these loads goes through `readOnce`, which shares running requests and logs
 * failures without touching the stored value, so callers then get the last known one. After
 * actions are loaded, `watchMergeability` may plan a delayed recheck, which reloads the pull
 * request and then its actions. Running requests and timers are kept in maps of the factory,
 * outside the reactive state.
 */
import { type PullRequestId, readPullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestActions } from '@shared/pull-requests/records.ts'
import { markRaw } from 'vue'
import { pullRequestKey, pullRequestKeyBase } from '@/model/app/keys.ts'
import { joinMetadataOptions } from '@/model/pull-requests/cache-updates.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { hasRemoteControlPermission } from '../mobile/remote-permissions.ts'
import type { PullRequestActionReadOperations, PullRequestReadOperations } from './pull-request-operations.ts'
import type { PullRequestStoreContext } from './store-context.ts'

/**
 * Time after which a forge is asked again whether a pull request can be merged, in milliseconds. The forge needs some time to
 * compute that.
 */
const MERGEABILITY_RECHECK_DELAY_MS = 3000

export interface PullRequestActionReads extends PullRequestActionReadOperations {
  /**
   * Loads what can be done with a pull request. Use it after a change: a request that began earlier may be outdated, so another
   * one follows it.
   */
  reloadPullRequestActions: (projectId: string, pullId: PullRequestId) => Promise<PullRequestActions | null>
  forgetPullRequestActions: (projectId: string) => void
}

export function createPullRequestActionReads(
  { state, getPath }: PullRequestStoreContext,
  { loadPullRequest }: Pick<PullRequestReadOperations, 'loadPullRequest'>,
): PullRequestActionReads {
  const { actionsByKey, metadataOptionsByProjectId, pendingActionKeys } = state.pullRequests
  const flights = new Map<string, Promise<unknown>>()
  /** Timers by pull request. The forge is still computing whether these can be merged, so each is loaded once more. */
  const watched = new Map<string, ReturnType<typeof setTimeout>>()

  /** Sends a request that concurrent calls share. Its result is dropped if the project's folder has changed meanwhile. */
  async function readOnce<T>(
    projectId: string,
    key: string,
    ask: (cwd: string) => Promise<T | null>,
    keep: (value: T) => void,
    failure: string,
  ): Promise<void> {
    const cwd = getPath(projectId)
    if (!cwd) return
    // The folder is part of the id, so after a project's path has changed, a call sends its own
    // request instead of joining one for the old folder.
    const id = `${key}\n${cwd}`
    const read = async () => {
      try {
        const value = await ask(cwd)
        // A null reply leaves the earlier value in place, just as a failure does.
        if (value && getPath(projectId) === cwd) keep(value)
      } catch (error) {
        console.error(failure, error)
      }
    }
    // `read` catches its errors, so the shared promise doesn't reject for those who wait. The
    // removal runs only after the current code has finished, so it can't come before the `set`
    // below.
    const flight = flights.get(id) ?? read().finally(() => flights.delete(id))
    flights.set(id, flight)
    await flight
  }

  // The key stays in `watched` after its timer has fired. If the recheck still reports
  // `mergeabilityChecking`, the key is found and no further timer starts, which prevents endless
  // polling. A reply without it removes the key, so a later computation can be watched again.
  function watchMergeability(projectId: string, pullId: PullRequestId, isChecking: boolean): void {
    const key = pullRequestKey(projectId, pullId)
    if (!isChecking) watched.delete(key)
    else if (!watched.has(key))
      watched.set(
        key,
        setTimeout(async () => {
          // The actions may have been dropped from the state during the wait; then nothing is
          // loaded.
          if (!actionsByKey[key]) return
          await loadPullRequest(projectId, pullId, { forceRefresh: true })
          await loadPullRequestActions(projectId, pullId)
        }, MERGEABILITY_RECHECK_DELAY_MS),
      )
  }
  async function loadPullRequestActions(projectId: string, pullId: PullRequestId) {
    const key = pullRequestKey(projectId, pullId)
    await readOnce(
      projectId,
      key,
      cwd => invokeBackend('get_pull_request_actions', { cwd, ...readPullRequestId(pullId) }),
      actions => (actionsByKey[key] = markRaw(actions)),
      '[pull-requests] actions lookup failed',
    )
    // Read from the state, because `readOnce` returns nothing: the value may come from a shared
    // request or, after a failure, from an earlier load.
    const actions = actionsByKey[key]
    if (actions) watchMergeability(projectId, pullId, actions.mergeabilityChecking)
    return actions ?? null
  }

  return {
    // Without the permission, loaded actions are hidden but stay in the state.
    getPullRequestActions: (projectId, pullId) =>
      hasRemoteControlPermission(state.settings, 'allowGitMutations')
        ? (actionsByKey[pullRequestKey(projectId, pullId)] ?? null)
        : null,
    loadPullRequestActions,
    async reloadPullRequestActions(projectId, pullId) {
      // This id must be built exactly as in `readOnce`. Once the running request has settled, its
      // entry is gone, so the load below sends a new one; without the wait it would join the
      // outdated one.
      await flights.get(`${pullRequestKey(projectId, pullId)}\n${getPath(projectId)}`)
      return loadPullRequestActions(projectId, pullId)
    },
    isPullRequestActionPending: (projectId, pullId) =>
      pendingActionKeys.has(pullRequestKey(projectId, pullId)),
    getPullRequestMetadataOptions: projectId => metadataOptionsByProjectId[projectId] ?? null,
    async loadPullRequestMetadataOptions(projectId, text) {
      await readOnce(
        projectId,
        `${projectId}\n${text ?? ''}`,
        cwd => invokeBackend('get_pull_request_metadata_options', { cwd, text }),
        options => {
          // Options found by a text are joined with the known ones, whereas a load without text
          // replaces them.
          const known = text && metadataOptionsByProjectId[projectId]
          metadataOptionsByProjectId[projectId] = markRaw(
            known ? joinMetadataOptions(known, options) : options,
          )
        },
        '[pull-requests] metadata options lookup failed',
      )
      return metadataOptionsByProjectId[projectId] ?? null
    },
    forgetPullRequestActions(projectId) {
      // A map may lose entries while it is iterated. Removing the key also lets a later load plan
      // a new recheck.
      for (const [key, timer] of watched)
        if (pullRequestKeyBase(key) === projectId) {
          clearTimeout(timer)
          watched.delete(key)
        }
    },
  }
}
