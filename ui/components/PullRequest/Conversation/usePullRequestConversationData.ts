/*
 * Loads the detail, timeline, commits, checks and actions of one pull request into the store and
 * exposes most of them as computed values. Reads and loads go through of, which yields null as
 * long as the project or pull request is unknown. Loading starts when the pane becomes active or
 * shows another pull request, and a changed account list or a refresh forces it again. Components
 * read the results from the store and not from the load calls, so data that is cached appears at
 * once.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { forgeDisplayName } from '@shared/forge-refs.ts'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import type { CheckRerunTarget, PullRequestChecks } from '@shared/pull-requests/checks.ts'
import type {
  PullRequestCommit,
  PullRequestDetail,
  PullRequestTimelineData,
} from '@shared/pull-requests/records.ts'
import { computed, type ComputedRef, readonly, type Ref, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { useAttempt } from '@/components/Common/useAttempt.ts'
import { pullRequestKey } from '@/model/app/keys.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { state } from '@/store/app/state.ts'
import { useProjectForgeOrigin } from '@/store/forges/forge-repos.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { usePullRequestPaneDemand } from '../Changes/usePullRequestPaneDemand.ts'
import { usePullRequestRefreshWithSync } from '../usePullRequestRefreshWithSync.ts'

export interface PullRequestConversationData {
  pullRequest: ComputedRef<PullRequestDetail | null>
  timeline: ComputedRef<PullRequestTimelineData | null>
  commits: ComputedRef<PullRequestCommit[] | null>
  checks: ComputedRef<PullRequestChecks | null>
  availability: ComputedRef<ForgeAvailability | null>
  /**
   * True only for a first load. With a detail in the store, a reload leaves this false and the old
   * data stays visible.
   */
  loading: ComputedRef<boolean>
  /** Loads everything again for the person, and shows the result in a toast. */
  refresh: () => Promise<unknown>
  /**
   * The same forced load as refresh, but without the steps that runRefresh adds.
   */
  reloadFromForge: () => Promise<void>
  rerunning: Readonly<Ref<boolean>>
  rerunCheck: (target: CheckRerunTarget) => Promise<void>
}

export function usePullRequestConversationData(source: {
  projectId: () => string | null
  pullId: () => PullRequestId | null
  active?: () => boolean
}): PullRequestConversationData {
  const { pullId, projectId } = source
  const store = usePullRequests()
  const active = usePaneDataVisibility(source.active)
  const origin = useProjectForgeOrigin(projectId)
  // Calls both getters on each use, so a computed that uses it also tracks the ids and follows
  // when they change.
  const of = <T>(read: (projectId: string, pullId: PullRequestId) => T): T | null => {
    const [project, pull] = [projectId(), pullId()]
    return project && pull !== null ? read(project, pull) : null
  }
  // A string, so the watcher below reacts to another pull request and not to new data for the same
  // one.
  const key = computed(() => of(pullRequestKey))
  const pullRequest = computed(() => of(store.getPullRequest))
  const availability = computed(() => of(store.getPullRequestAvailability))

  usePullRequestPaneDemand({
    projectId,
    pullId,
    active: () => active.value,
    families: ['detail', 'checks', 'timeline', 'commits', 'actions'],
  })

  async function load(forceRefresh: boolean, isWanted = () => true): Promise<void> {
    await of(async (project, pull) => {
      // Starts the read without waiting, so that it can run beside the others if a detail is
      // cached. If it must be awaited and rejects, the others aren't requested.
      const reading = store.loadPullRequest(project, pull, { forceRefresh })
      // If the pull request is cached, load the other data at once. It is probably cached, too, and the forge may be slow.
      if (!pullRequest.value) await reading
      // The person may have moved on while the detail was loading. Then the other four requests
      // are left out.
      if (!isWanted()) return
      // Waits for all five, and one that fails doesn't hold back the others or reject the whole
      // load.
      await Promise.allSettled([
        reading,
        store.loadPullRequestTimeline(project, pull, { forceRefresh }),
        store.loadPullRequestCommits(project, pull, { forceRefresh }),
        store.loadPullRequestChecks(project, pull, { forceRefresh }),
        store.loadPullRequestActions(project, pull),
      ])
    })
  }
  // Hiding the pane turns the source into null, so showing it again counts as a change and loads
  // once more, without forcing.
  watch(
    () => (active.value ? key.value : null),
    (shown, _, onCleanup) => {
      // Each run has its own flag. The cleanup of an old run therefore can't cancel the load of
      // the new one.
      let isWanted = true
      onCleanup(() => (isWanted = false))
      if (shown) void load(false, () => isWanted)
    },
    { immediate: true },
  )

  // When an account was added, try again. It may have access to a pull request that couldn't be loaded.
  watch(
    () => state.forgeAccounts.list,
    () => active.value && !pullRequest.value && void load(true),
  )

  const { runRefresh } = usePullRequestRefreshWithSync({
    projectId,
    pullId,
    availability: () => availability.value,
    enabled: () => active.value,
  })

  const { attempt, error: rerunError, pending: rerunning } = useAttempt()
  async function rerunCheck(target: CheckRerunTarget): Promise<void> {
    // One pending flag serves all checks, so a second request is dropped while the first is
    // running, even for another check.
    if (!key.value || rerunning.value) return
    // A falsy result means failure. The toast shows the error text if there is one and otherwise
    // names the forge.
    if (!(await attempt(() => of((project, pull) => store.rerunPullRequestCheck(project, pull, target)))))
      useToastQueue().add({
        title: rerunError.value || `${forgeDisplayName(origin.value)} refused this re-run request.`,
        color: 'error',
        icon: 'i-lucide-refresh-cw',
      })
  }

  return {
    pullRequest,
    timeline: computed(() => of(store.getPullRequestTimeline)),
    commits: computed(() => of(store.getPullRequestCommits)),
    checks: computed(() => of(store.getPullRequestChecks)),
    availability,
    loading: computed(
      () => !!key.value && !pullRequest.value && state.pullRequests.loadingDetailKeys.has(key.value),
    ),
    refresh: () => runRefresh(() => load(true)),
    reloadFromForge: () => load(true),
    rerunning: readonly(rerunning),
    rerunCheck,
  }
}
