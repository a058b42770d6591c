import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestDataFamily } from '@shared/pull-requests/polling.ts'
import { watch } from 'vue'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'

/** Makes the backend keep a pull request up to date while it is visible. */
export function usePullRequestPaneDemand(source: {
  projectId: () => string | null
  pullId: () => PullRequestId | null
  active: () => boolean
  /** The kinds of data to update; by default all. */
  families?: readonly PullRequestDataFamily[]
}): void {
  const { active, families, pullId, projectId } = source
  const { registerPullRequestPane, unregisterPullRequestPane } = usePullRequests()
  watch(
    [projectId, pullId, active],
    ([project, pull, isActive], _, onCleanup) => {
      if (!project || pull === null || !isActive) return
      registerPullRequestPane(project, pull, families)
      onCleanup(() => unregisterPullRequestPane(project, pull, families))
    },
    { immediate: true },
  )
}
