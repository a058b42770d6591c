/*
 * Joins the refresh of a view with the sync of local checkouts. A watcher syncs when the view
 * first shows a pull request or changes to another one. `runRefresh` runs the caller's action,
 * warns if the forge could not be reached, and then syncs. The warning depends on `availability`,
 * which must have a new answer by the time the action ends.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import { forgeDisplayName } from '@shared/forge-refs.ts'
import { watch } from 'vue'
import { buildForgeAccessNotice } from '@/model/forges/access-notice.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { useProjectForgeOrigin } from '@/store/forges/forge-repos.ts'
import { usePullRequestCheckoutSyncRunner } from './CheckoutSync/usePullRequestCheckoutSyncRunner.ts'

/** Refreshes a view of a pull request and fast-forwards local checkouts. Reports a forge that can't be reached. */
export function usePullRequestRefreshWithSync(source: {
  projectId: () => string | null
  pullId: () => PullRequestId | null
  availability: () => ForgeAvailability | null
  enabled?: () => boolean
}): { runRefresh: (action: () => Promise<unknown>) => Promise<void> } {
  const { availability, enabled = () => true, pullId, projectId } = source
  const toasts = useToastQueue()
  const { syncOnOpen, syncOnRefresh } = usePullRequestCheckoutSyncRunner()
  const origin = useProjectForgeOrigin(projectId)

  function tellUnreachable(startedAtMs: number): void {
    // Only an answer from this refresh counts. If it started at 1000, an answer fetched at 990 is
    // ignored, while an `offline` one fetched at 1000 is reported.
    const answer = availability()
    if (
      !answer ||
      answer.fetchedAtMs < startedAtMs ||
      (answer.kind !== 'offline' && answer.kind !== 'failed')
    )
      return
    const forge = forgeDisplayName(origin.value)
    const notice = buildForgeAccessNotice({
      availability: answer,
      signedOut: false,
      hasData: true,
      subject: forge,
      origin: origin.value ?? {},
      githubClientId: null,
      nowMs: Date.now(),
    })
    toasts.add({
      title: notice?.title ?? `Can’t reach ${forge}`,
      description: answer.message,
      icon: 'i-lucide-git-pull-request',
      color: 'warning',
    })
  }

  watch(
    () => (enabled() ? ([projectId(), pullId()] as const) : ([null, null] as const)),
    ([project, pull], before) => {
      // The getter returns a new array whenever it runs, so the values are compared here. On the
      // first run, `before` is undefined. Disabling gives nulls, so enabling the view again syncs
      // once more.
      if (project && pull !== null && (project !== before?.[0] || pull !== before[1]))
        void syncOnOpen(project, pull)
    },
    { immediate: true },
  )
  return {
    async runRefresh(action) {
      // Read before the action, so the sync is for the pull request that was refreshed, even if
      // the pane changes meanwhile.
      const [startedAtMs, project, pull] = [Date.now(), projectId(), pullId()]
      // The view itself shows that reading has failed.
      await action().catch(error => console.error('[pull-requests] refresh failed', error))
      tellUnreachable(startedAtMs)
      if (project && pull !== null) await syncOnRefresh(project, pull)
    },
  }
}
