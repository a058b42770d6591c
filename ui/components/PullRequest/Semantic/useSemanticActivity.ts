import type { AiThreadActivity } from '@shared/ai/thread-summary.ts'
import { type ForgeFields, isSameForge } from '@shared/forge-refs.ts'
import { computed, type ComputedRef, ref, watch } from 'vue'
import type { PullRequestPaneTab } from '@/model/pull-requests/pane-view-state.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type GroupedPullRequest, isGroupingInFlight } from '@/store/pull-requests/semantic-grouping-runs.ts'
import type { SemanticGroupingStatus } from '@/model/pull-requests/semantic/grouping-run.ts'

/** Activity shown at the tab of the grouped changes. "Ready" disappears when the person opens the tab. */
export function useSemanticActivity(source: {
  binding: () => GroupedPullRequest | null
  activeTab: () => PullRequestPaneTab
  /** Status of the grouping; null until the tab was opened. */
  status: () => SemanticGroupingStatus | null
}): ComputedRef<AiThreadActivity | null> {
  const { activeTab, binding, status } = source
  const { state } = useVelmora()
  /** Whether another pane has started the grouping. */
  function isGroupedElsewhere(): boolean {
    const place = binding()
    if (!place) return false
    return Object.values(state.aiThreadSummaries).some(({ link, status: now }) => {
      if (link?.kind !== 'pullRequestSemanticGrouping' || !isGroupingInFlight(now)) return false
      const { forge, instance, repoFullName } = link as Record<string, string | undefined>
      const isSame = repoFullName === place.repoFullName && link.pullRequestNumber === place.number
      return isSame && isSameForge({ forge, instance } as ForgeFields, place)
    })
  }
  const isNew = ref(false)
  watch([status, activeTab], ([now, tab], [before]) => {
    if (now !== 'ready' || tab === 'semanticChanges') isNew.value = false
    else if (before === 'loading') isNew.value = true
  })
  return computed(() => {
    const now = status()
    if (now === 'loading' || (now === null && isGroupedElsewhere())) return 'streaming'
    if (now === 'error') return 'error'
    return isNew.value ? 'completion' : null
  })
}
