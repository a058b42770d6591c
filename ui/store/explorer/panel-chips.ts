import { boundPullRequestId } from '@/model/pull-requests/references.ts'
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { computed, type ComputedRef, watch } from 'vue'
import { aiThreadKey, pullRequestKey, pullRequestKeyBase } from '@/model/app/keys.ts'
import {
  type AttentionBadge,
  explorerTreeBadges,
  pullRequestAttentionKeys,
  threadHasAttention,
} from '@/model/explorer/attention-badges.ts'
import { explorerRowForBinding } from '@/model/explorer/row-refs.ts'
import type { ScriptsLeaf } from '@/model/explorer/scripts-tree.ts'
import { computedEach } from '../app/computed-each.ts'
import { useVelmora } from '../useVelmora.ts'

/** Returns badges for the explorer's tabs. They show failures and requests that the user hasn't seen. */
export function useExplorerPanelChips(): ComputedRef<Record<ExplorerTreeId, AttentionBadge | null>> {
  const store = useVelmora()
  const { state } = store
  // Computed, because restoring the stored state replaces this record.
  const snooze = computed(() => state.explorer.panelChipSnooze)

  const failed = computed(() =>
    Object.fromEntries(store.failedScriptLeaves.value.map(({ id, projectIds }) => [id, [...projectIds]])),
  )
  const failedIds = computed(() => Object.keys(failed.value))
  const seen = computed(() => {
    const shown = new Set(
      [...store.visiblePaneIds.value].flatMap(id => {
        const binding = store.getPaneBinding(id)
        return binding ? [explorerRowForBinding(binding)?.rowId, getBindingRuntimeKey(binding, id)] : []
      }),
    )
    /** Whether the user has seen a failure. For a dashboard, all its failed panes must have been seen. */
    const isSeen = ({ id, statusKeys }: ScriptsLeaf) => {
      const broken = statusKeys.filter(key => store.getRowStatus([key]) === 'failed')
      return shown.has(id) || (broken.length > 0 && broken.every(key => shown.has(key)))
    }
    return store.failedScriptLeaves.value
      .filter(leaf => !snooze.value.scriptItemIds.includes(leaf.id) && isSeen(leaf))
      .map(({ id }) => id)
  })

  const hasAttention = computedEach(threadHasAttention)
  /** Threads that need attention. They are only a few of possibly thousands. */
  const threads = computed(() => Object.values(state.aiThreadSummaries).filter(hasAttention))
  const threadKeys = computed(() => threads.value.map(({ threadId }) => aiThreadKey(threadId)))
  const seenThreads = computed(() => {
    const panes = [...store.visiblePaneIds.value].flatMap(id => {
      const row = explorerRowForBinding(store.getPaneBinding(id))
      return row?.panel === 'ai' ? aiThreadKey(row.rowId) : []
    })
    return threadKeys.value.filter(key => panes.includes(key) && !snooze.value.aiSessionKeys.includes(key))
  })

  // Opening a panel marks its items as seen. After the start, that includes the panel that was left open, once its items are
  // loaded.
  watch(
    () => [store.activeExplorerPanel.value, state.ready && !state.initializing] as const,
    ([panel, isReady], before) => {
      // Failures from before the start aren't new, so they get no badge.
      if (panel === 'scripts' || isReady !== before?.[1]) snooze.value.scriptItemIds = [...failedIds.value]
      if (panel === 'ai') snooze.value.aiSessionKeys = [...threadKeys.value]
    },
    { immediate: true },
  )
  watch(threadKeys, keys => {
    const known = snooze.value.aiSessionKeys
    if (known.some(key => !keys.includes(key)))
      snooze.value.aiSessionKeys = known.filter(key => keys.includes(key))
  })
  watch(seenThreads, keys => keys.length && snooze.value.aiSessionKeys.push(...keys), { immediate: true })
  // A row that no longer fails is forgotten, so that its next failure shows a badge again.
  watch(failedIds, ids => {
    const known = snooze.value.scriptItemIds
    if (known.some(id => !ids.includes(id))) snooze.value.scriptItemIds = known.filter(id => ids.includes(id))
  })
  watch(seen, ids => ids.length && snooze.value.scriptItemIds.push(...ids), { immediate: true })

  const signals = computed(() => state.pullRequests.signalsByProjectId)
  const requestKeys = computed(() => pullRequestAttentionKeys(signals.value))
  const seenRequests = computed(() => {
    const panes = [...store.visiblePaneIds.value].flatMap(id => {
      const binding = store.getPaneBinding(id)
      const isRequest = binding?.kind === 'pullRequest' || binding?.kind === 'pullRequestDiff'
      return isRequest ? pullRequestKey(binding.projectId, boundPullRequestId(state, binding)) : []
    })
    return requestKeys.value.filter(key => panes.includes(key) && !snooze.value.pullRequestKeys.includes(key))
  })
  /** Whether it isn't known yet which pull requests of the project need attention. Until then, the seen ones are remembered. */
  const isUnanswered = (key: string) => !(pullRequestKeyBase(key) in signals.value)
  // Pull requests that need attention are often known long after the panel is opened. They count as seen, too.
  watch(
    () => [store.activeExplorerPanel.value, state.ready, Object.keys(signals.value).join()] as const,
    ([panel]) => {
      if (panel !== 'pullRequests') return
      const earlier = snooze.value.pullRequestKeys.filter(isUnanswered)
      snooze.value.pullRequestKeys = [...earlier, ...requestKeys.value]
    },
    { immediate: true },
  )
  watch(requestKeys, keys => {
    const known = snooze.value.pullRequestKeys
    const isKept = (key: string) => keys.includes(key) || isUnanswered(key)
    if (!known.every(isKept)) snooze.value.pullRequestKeys = known.filter(isKept)
  })
  watch(seenRequests, keys => keys.length && snooze.value.pullRequestKeys.push(...keys), { immediate: true })

  return computed(() =>
    explorerTreeBadges({
      aiThreadSummaries: Object.fromEntries(threads.value.map(thread => [thread.threadId, thread])),
      failedScriptItemIds: failedIds.value,
      pullRequestSignals: signals.value,
      snooze: snooze.value,
      ...(store.activeSpace.value && {
        only: {
          projectIds: [store.activeSpace.value],
          aiSessionProjectIds: Object.fromEntries(
            threads.value.map(({ cwd, projectRootPath, threadId }) => [
              aiThreadKey(threadId),
              store.getProjectIdForCwd(projectRootPath ?? cwd),
            ]),
          ),
          scriptProjectIds: failed.value,
        },
      }),
    }),
  )
}
