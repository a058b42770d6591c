/*
 * Checks out pull requests, in the project's own folder or in a worktree, and can show that
 * worktree in a tab. Both kinds of checkout go through `attempt`, which shares one run per place
 * and pull request, refreshes the project's environments after a success and decides how a failure
 * is reported. Within it, `atRemote` wraps the request to the backend, so that a stopped wait ends
 * as `Stopped`, which callers see as null and not as an error.
 */
import { type PullRequestId, readPullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { worktreeEnvId } from '@shared/project-envs.ts'
import { toFailure } from '@shared/errors.ts'
import { pullRequestPlace } from '@shared/remote-places.ts'
import { reactive } from 'vue'
import { pullRequestKey } from '@/model/app/keys.ts'
import { findPullRequestWorktree, isInProjectFolder } from '@/model/pull-requests/checkouts/find-worktree.ts'
import { shortPullRequestReference } from '@/model/pull-requests/references.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'
import { state } from '../app/state.ts'
import { runWithWorktreeSpaceCheck } from '../disk-space/worktree-space-check.ts'
import { mayMoveCheckout } from '../git/agent-at-work.ts'
import { followCommand } from '../git/command-news.ts'
import { useGitOutcomeToasts } from '../git/git-action-outcome.ts'
import { offerRemoteStop } from '../git/offer-remote-stop.ts'
import { useVelmora } from '../useVelmora.ts'
import { showEnv } from '../workspace/panes/open-env-terminal.ts'

interface CheckoutOptions {
  /** Rejects on failure instead of showing the error. */
  rethrow?: boolean
}

export function findPullRequestEnvId(projectId: string, pullId: PullRequestId): string | null {
  const found = findPullRequestWorktree(state, projectId, pullId)
  return found ? worktreeEnvId(found.path) : null
}

/** Checkouts that are running. They may take long, so a second call for the same one waits for the first. */
const running = reactive(new Map<string, Promise<unknown>>())
/**
 * The place is part of the key, so a checkout in the folder doesn't stand in for one in a worktree
 * of the same pull request.
 */
const PLACES = ['folder', 'environment'] as const
const keyOf = (place: (typeof PLACES)[number], projectId: string, pullId: PullRequestId) =>
  `${place}:${pullRequestKey(projectId, pullId)}`
/**
 * Reads the reactive map, so a view that calls this while rendering is updated when a checkout
 * starts or ends.
 */
export const isCheckingOutPullRequest = (projectId: string, pullId: PullRequestId): boolean =>
  PLACES.some(place => running.has(keyOf(place, projectId, pullId)))

/**
 * Ends a checkout that was declined or stopped. `attempt` turns it into null even with `rethrow`,
 * and logs nothing.
 */
class Stopped extends Error {}
async function atRemote<T>(projectId: string, pullId: PullRequestId, send: () => Promise<T>): Promise<T> {
  const wait = offerRemoteStop(projectId, `The checkout of ${shortPullRequestReference(pullId)}`, cwd =>
    pullRequestPlace(cwd, pullId),
  )
  try {
    // The `await` matters: without it, a rejection would bypass the `catch`, and the `finally`
    // would end the wait while the request is still running.
    return await send()
  } catch (error) {
    throw wait.isStopped() ? new Stopped() : error
  } finally {
    wait.end()
  }
}

async function attempt<T>(
  projectId: string,
  key: string,
  { rethrow = false }: CheckoutOptions,
  checkOut: (cwd: string) => Promise<T>,
): Promise<T | null> {
  const store = useVelmora()
  const cwd = store.getProjectById(projectId)?.path
  if (!cwd) return null
  async function run(): Promise<T> {
    try {
      const result = await checkOut(cwd!)
      await store.refreshProjectEnvs(projectId)
      return result
    } finally {
      running.delete(key)
    }
  }
  try {
    // `run` starts in a later microtask, so its key is in the map before any of its code can
    // delete it. If a run exists, this call's `checkOut` is ignored.
    if (!running.has(key)) running.set(key, Promise.resolve().then(run))
    // Callers share the run but not its error handling: one with `rethrow` gets the error, while
    // another gets null and an entry in the log.
    return (await running.get(key)) as T
  } catch (error) {
    if (error instanceof Stopped) return null
    if (rethrow) throw error
    recordError(state, 'git', error)
    return null
  }
}

/** Checks out the pull request in the project's own folder. Refused if changes would be lost. Resolves to the branch. */
export async function checkoutPullRequest(
  projectId: string,
  pullId: PullRequestId,
  options: CheckoutOptions = {},
): Promise<string | null> {
  const done = await attempt(projectId, keyOf('folder', projectId, pullId), options, async cwd => {
    const isSure =
      isInProjectFolder(state, projectId, pullId) ||
      (await mayMoveCheckout(projectId, {
        title: `Check out ${shortPullRequestReference(pullId)}?`,
        goesOn: `in the branch of ${shortPullRequestReference(pullId)}`,
        switches: true,
        confirmLabel: 'Check out',
      }))
    if (!isSure) throw new Stopped()
    const store = useVelmora()
    // Read before the request, since the refresh at the end may replace the snapshot, and the
    // former branch would be lost.
    const before = store.getGitRepoSnapshot(projectId)?.summary.branch ?? null
    const end = followCommand(cwd, `Checkout of ${shortPullRequestReference(pullId)}`)
    const pull = await atRemote(projectId, pullId, () =>
      invokeBackend('checkout_pull_request', { cwd, ...readPullRequestId(pullId) }),
    ).catch((error: unknown) => {
      // Trying again leaves out `options`, so a failure is then recorded and not thrown.
      const again = { label: 'Try again', run: () => checkoutPullRequest(projectId, pullId) }
      end(error instanceof Stopped ? null : toFailure(error), [again])
      throw error
    })
    end(null)
    useGitOutcomeToasts().tellSwitch(before, pull.branch)
    await store.refreshGitStatusAfterMutation(projectId, { withWorktree: true })
    return pull
  })
  return done?.branch ?? null
}

export async function ensurePullRequestEnv(
  projectId: string,
  pullId: PullRequestId,
  options: CheckoutOptions = {},
): Promise<string | null> {
  // An existing worktree is returned without any request.
  return (
    findPullRequestEnvId(projectId, pullId) ??
    (await attempt(projectId, keyOf('environment', projectId, pullId), options, async cwd => {
      const { path } = await runWithWorktreeSpaceCheck(state, projectId, allowance =>
        atRemote(projectId, pullId, () =>
          invokeBackend('create_pull_request_worktree', {
            cwd,
            ...readPullRequestId(pullId),
            parentDir: state.settings.gitWorktreeParentDirectory || null,
            ...allowance,
          }),
        ),
      )
      return worktreeEnvId(path)
    }))
  )
}
/** Checks out the pull request in its own worktree, and switches the active tab to that worktree. */
export async function checkoutPullRequestEnv(
  projectId: string,
  pullId: PullRequestId,
  options: CheckoutOptions = {},
): Promise<string | null> {
  const store = useVelmora()
  // The checkout may take long, so the tab is remembered that was active at its start.
  const tabId = store.activeTab.value?.id
  const known = findPullRequestEnvId(projectId, pullId)
  if (known && tabId) showEnv(store, tabId, projectId, known)
  const make = () => ensurePullRequestEnv(projectId, pullId, options)
  // With a known worktree, `make` just finds its id again, as the tab was switched above. Without
  // an active tab, the worktree is made but shown nowhere.
  return known || !tabId ? await make() : await store.enterNewEnv(tabId, projectId, make)
}
