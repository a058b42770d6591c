import type { ActivityItem } from '@shared/contract/app.ts'
import type { DisplayStatus } from '@shared/contract/terminals.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { applyShellLabel } from '@shared/workspace/pane-bindings.ts'
import { computed, type ComputedRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { type ActivityGroupNode, buildActivityTreeNodes } from '@/model/explorer/activity-tree.ts'
import { summaryAttentionActivity } from '@/model/ai/threads/thread-activity.ts'
import { paneStatusEntry } from '@/model/terminals/script-status.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import type { WorkspaceSelectors } from '../workspace/base/workspace-selectors.ts'
import type { SpaceTabs } from '../workspace/base/space-tabs.ts'

export interface ActivitySlice {
  activityNodes: ComputedRef<ActivityGroupNode[]>
  /** Reloads the activity list. Never rejects: after a failure, the previous list stays. */
  refreshActivity: () => Promise<void>
  isUnknownActivityKey: (key: string) => boolean
  findProjectWork: (projectId: string) => Promise<ActivityItem[]>
  stopActivityItem: (item: ActivityItem) => Promise<boolean>
  /** Call before asking the user for confirmation. The returned function stops only what was running at that time. */
  prepareActivityStop: (item: ActivityItem) => () => Promise<boolean>
}

function stop(
  { executionId, sessionId, stop: how, threadId }: ActivityItem,
  userTurnId: string | undefined,
): Promise<null> {
  if (how === 'terminalSession' && sessionId) return invokeBackend('stop_session', { sessionId })
  if (how === 'aiTurn' && threadId) return invokeBackend('stop_ai_session_thread', { threadId, userTurnId })
  if (how === 'aiAgentProcess' && threadId) return invokeBackend('close_ai_session_thread', { threadId })
  if (how === 'automationExecution' && executionId)
    return invokeBackend('cancel_automation_execution', { executionId })
  return Promise.resolve(null)
}

/** Lists all programs and agent threads that run or have run, with or without a pane. */
export function createActivitySlice(
  state: AppState,
  {
    getFirstOpenScriptPane,
    getNameOfRuntime,
    getPaneTitle,
    getProjectForBinding,
    getProjectForCwd,
  }: Pick<
    WorkspaceSelectors,
    | 'getFirstOpenScriptPane'
    | 'getNameOfRuntime'
    | 'getPaneTitle'
    | 'getProjectForBinding'
    | 'getProjectForCwd'
  >,
  { activeSpace }: Pick<SpaceTabs, 'activeSpace'>,
): ActivitySlice {
  let refreshing: Promise<void> | null = null
  let isOutdated = false

  const projects = computed(
    () =>
      new Map(
        state.activity.items.map(({ key, binding, cwd }) => [
          key,
          getProjectForBinding(binding ?? null) ?? getProjectForCwd(cwd),
        ]),
      ),
  )

  async function refresh(): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    do {
      // Calls in the same microtask share one request, so wait for the others.
      await Promise.resolve()
      isOutdated = false
      try {
        const items = await invokeBackend('list_activity')
        if (isCurrent()) state.activity.items = items
      } catch (error) {
        console.warn('Failed to refresh activity:', error)
      }
    } while (isOutdated && isCurrent())
    // Must happen before any `await`: a call from now on needs a new request.
    refreshing = null
    if (isCurrent()) state.activity.loaded = true
  }
  function refreshActivity(): Promise<void> {
    isOutdated = true
    return (refreshing ??= refresh())
  }

  const promptOf = ({ threadId }: ActivityItem) => state.aiThreadSummaries[threadId ?? '']?.lastPromptId
  async function stopItem(item: ActivityItem, userTurnId?: string): Promise<boolean> {
    let isStopped = true
    try {
      // If the turn has ended since the list was loaded, the idle agent process is stopped instead.
      const isIdle = item.stop === 'aiTurn' && state.aiThreadSummaries[item.threadId ?? '']?.busy === false
      await stop(isIdle ? { ...item, stop: 'aiAgentProcess' } : item, userTurnId)
    } catch (error) {
      console.error('Failed to stop activity item:', error)
      state.error = toErrorMessage(error)
      isStopped = false
    }
    await refreshActivity()
    return isStopped
  }

  return {
    refreshActivity,
    activityNodes: computed(() =>
      buildActivityTreeNodes({
        items: state.activity.items.filter(
          ({ key }) => !activeSpace.value || projects.value.get(key)?.id === activeSpace.value,
        ),
        labelOf({ binding, key, label }) {
          if (binding?.kind !== 'shell') return label
          // Terminals in the same folder would have the same name, so they are named after their panes.
          const pane = getFirstOpenScriptPane(key)
          if (pane) return getPaneTitle(pane.paneId)
          return getNameOfRuntime(key) ?? applyShellLabel(binding, state.explorer.shellLabels).label
        },
        statusOf: ({ key, displayStatus }) =>
          (paneStatusEntry(state, key)?.displayStatus as DisplayStatus | undefined) ?? displayStatus,
        projectNameOf: ({ key }) => projects.value.get(key)?.name ?? null,
        attentionOf({ threadId }) {
          const summary = threadId ? state.aiThreadSummaries[threadId] : undefined
          return summary ? summaryAttentionActivity(summary) : null
        },
        // Each run of an automation has its own key, but one pane shows them all.
        isShown: ({ automationId, key }) =>
          getFirstOpenScriptPane(automationId ? `automation:${automationId}` : key) !== null,
      }),
    ),
    isUnknownActivityKey: key => !state.activity.items.some(item => item.key === key),
    async findProjectWork(projectId) {
      await refreshActivity()
      return state.activity.items.filter(({ key, live }) => live && projects.value.get(key)?.id === projectId)
    },
    stopActivityItem: item => stopItem(item),
    prepareActivityStop(item) {
      const prompt = promptOf(item)
      return () => stopItem(item, prompt)
    },
  }
}
