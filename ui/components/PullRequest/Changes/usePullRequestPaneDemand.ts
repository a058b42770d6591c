import type { PullRequestDataFamily } from '@shared/pull-requests/polling.ts'
import { watch } from 'vue'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'

/** Has the backend keep a pull request fresh for as long as it is seen. */
export function usePullRequestPaneDemand(source: {
  projectId: () => string | null
  number: () => number | null
  active: () => boolean
  /** Without them, all of it. */
  families?: readonly PullRequestDataFamily[]
}): void {
  const { active, families, number, projectId } = source
  const { registerPullRequestPane, unregisterPullRequestPane } = usePullRequests()
  watch(
    [projectId, number, active],
    ([project, pull, isActive], _, onCleanup) => {
      if (!project || pull === null || !isActive) return
      registerPullRequestPane(project, pull, families)
      onCleanup(() => unregisterPullRequestPane(project, pull, families))
    },
    { immediate: true },
  )
}
