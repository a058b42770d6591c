import type { AutomationDebugRun, AutomationDebugRunSummary } from '@shared/automations/records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { isStaleRun } from '@/model/automations/run-status.ts'
import { hasBackend, invokeBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { recordError } from '../app/app-log.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'

const MAX_RUNS = 50

export interface AutomationRuns {
  refreshAutomationDebugRuns: (automationId: string) => Promise<void>
  loadAutomationDebugRun: (executionId: string) => Promise<void>
  cancelAutomationExecution: (executionId: string) => Promise<void>
  /** Ends all current runs of an automation. */
  cancelAutomationRuns: (automationId: string) => Promise<void>
  continueAutomationChain: (chainId: string) => Promise<void>
  killAutomationDebugStepProcess: (executionId: string, stepId: string) => Promise<void>
  isAutomationRunning: (automationId: string) => boolean
  countRunningAutomationRuns: (automationId: string) => number
}

function summaryOf(run: AutomationDebugRun | undefined): AutomationDebugRunSummary | undefined {
  if (!run) return undefined
  const { steps, ...summary } = run
  return { ...summary, stepCount: steps.length + (run.omittedSteps ?? 0) }
}
function reasonOf(error: unknown): string {
  const hasMessage = error instanceof Error || typeof error === 'string'
  return (hasMessage && toErrorMessage(error)) || 'Failed to load automation debug runs.'
}
export function createAutomationRuns(state: AppState): {
  operations: AutomationRuns
  /** Stores the state of a run, unless a newer one is already stored. */
  accept: (run: AutomationDebugRun) => void
  noteStarted: (execution: { executionId: string; automationId: string }) => void
  noteFinished: (execution: { executionId: string }) => void
  /** Loads the current runs. Runs that have ended while the connection was lost get their results. */
  refreshRunningAutomationExecutions: () => Promise<void>
} {
  function accept(run: AutomationDebugRun): void {
    const { byAutomation, whole } = state.automationRuns
    if (isStaleRun(whole[run.executionId], run)) return
    whole[run.executionId] = run
    const others = (byAutomation[run.automationId] ?? []).filter(
      known => known.executionId !== run.executionId,
    )
    const runs = [summaryOf(run)!, ...others].toSorted((a, b) => b.startedAtMs - a.startedAtMs)
    byAutomation[run.automationId] = runs.slice(0, MAX_RUNS)
    // Only the latest runs are kept. Older ones are loaded again when they are opened.
    for (const { executionId, status } of runs.slice(MAX_RUNS))
      if (status !== 'running' && executionId !== run.executionId) delete whole[executionId]
  }
  async function attempt(work: () => Promise<unknown>): Promise<void> {
    try {
      if (hasBackend()) await work()
    } catch (error) {
      state.automationRuns.error = reasonOf(error)
    }
  }

  /**
   * Runs that have started or ended while the list of running ones is being loaded. By run id, the automation's id, or null if
   * the run has ended.
   */
  let eventsWhileLoading: Map<string, string | null> | null = null
  function noteStarted({ automationId, executionId }: { executionId: string; automationId: string }): void {
    state.automationRuns.runningAutomationIdByExecutionId[executionId] = automationId
    eventsWhileLoading?.set(executionId, automationId)
  }
  function noteFinished({ executionId }: { executionId: string }): void {
    delete state.automationRuns.runningAutomationIdByExecutionId[executionId]
    eventsWhileLoading?.set(executionId, null)
  }
  /** Returns the ids of an automation's current runs. Steps of tasks send no start event, so the list of runs is read, too. */
  function listRunning(automationId: string): Set<string> {
    const { byAutomation, runningAutomationIdByExecutionId: running } = state.automationRuns
    const ids = Object.keys(running).filter(id => running[id] === automationId)
    const shown = (byAutomation[automationId] ?? []).filter(({ status }) => status === 'running')
    return new Set([...ids, ...shown.map(({ executionId }) => executionId)])
  }

  const operations: AutomationRuns = {
    refreshAutomationDebugRuns: automationId =>
      attempt(async () => {
        const { byAutomation, loading, whole } = state.automationRuns
        state.automationRuns.error = null
        loading.add(automationId)
        try {
          const runs = await invokeBackend('list_automation_debug_runs', { automationId, limit: MAX_RUNS })
          // The page knows more about a running run than the backend has stored. But if the backend says it ended, drop what the
          // page knows: the backend may have crashed meanwhile.
          for (const { executionId, status } of runs)
            if (status !== 'running' && whole[executionId]?.status === 'running') delete whole[executionId]
          byAutomation[automationId] = runs.map(run => summaryOf(whole[run.executionId]) ?? run)
        } finally {
          loading.delete(automationId)
        }
      }),
    loadAutomationDebugRun: executionId => attempt(() => load(executionId)),
    cancelAutomationExecution: async executionId => {
      await invokeBackend('cancel_automation_execution', { executionId })
    },
    async cancelAutomationRuns(automationId) {
      const ends = [...listRunning(automationId)].map(id => operations.cancelAutomationExecution(id))
      await Promise.all(ends).catch((error: unknown) => recordError(state, 'automations', error))
    },
    async continueAutomationChain(chainId) {
      useToastQueue().remove(`automation-news:${chainId}`)
      // Other errors are shown in the automation's pane, but this may be called from a toast.
      await invokeBackend('continue_automation_chain', { chainId }).catch((error: unknown) =>
        recordError(state, 'automations', error),
      )
    },
    killAutomationDebugStepProcess: (executionId, stepId) =>
      attempt(async () => {
        const { killing } = state.automationRuns
        const key = `${executionId}:${stepId}`
        if (killing.has(key)) return
        state.automationRuns.error = null
        killing.add(key)
        try {
          await invokeBackend('kill_automation_debug_step_process', { executionId, stepId })
          await load(executionId)
        } finally {
          killing.delete(key)
        }
      }),
    isAutomationRunning: automationId => listRunning(automationId).size > 0,
    countRunningAutomationRuns: automationId => listRunning(automationId).size,
  }
  async function load(executionId: string): Promise<void> {
    const run = await invokeBackend('get_automation_debug_run', { executionId })
    if (run) accept(run)
  }
  async function refreshRunningAutomationExecutions(): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    const own = (eventsWhileLoading = new Map<string, string | null>())
    const listed = await invokeBackend('list_running_automation_executions', null).finally(() => {
      if (eventsWhileLoading === own) eventsWhileLoading = null
    })
    if (!isCurrent()) return
    const running = new Map<string, string | null>([
      ...listed.map(({ automationId, executionId }) => [executionId, automationId] as const),
      ...own,
    ])
    state.automationRuns.runningAutomationIdByExecutionId = Object.fromEntries(
      [...running].filter((entry): entry is [string, string] => entry[1] !== null),
    )
    const known = Object.values(state.automationRuns.whole).filter(({ status }) => status === 'running')
    const ids = new Set([...running.keys(), ...known.map(({ executionId }) => executionId)])
    const runs = await Promise.all(
      [...ids].map(executionId => invokeBackend('get_automation_debug_run', { executionId })),
    )
    if (isCurrent()) for (const run of runs) if (run) accept(run)
  }
  return { operations, accept, noteStarted, noteFinished, refreshRunningAutomationExecutions }
}
