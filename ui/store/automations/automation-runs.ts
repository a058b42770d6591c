import type { AutomationDebugRun } from '@shared/automations/records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { isStaleRun } from '@/model/automations/run-status.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'

const MAX_RUNS = 50

export interface AutomationRuns {
  refreshAutomationDebugRuns: (automationId: string) => Promise<void>
  loadAutomationDebugRun: (executionId: string) => Promise<void>
  cancelAutomationExecution: (executionId: string) => Promise<void>
  killAutomationDebugStepProcess: (executionId: string, stepId: string) => Promise<void>
  isAutomationRunning: (automationId: string) => boolean
}

export function createAutomationRuns(state: AppState): {
  operations: AutomationRuns
  /** Takes over what is newer than what is known. */
  accept: (run: AutomationDebugRun) => void
} {
  function accept(run: AutomationDebugRun): void {
    const { byAutomation, whole } = state.automationRuns
    if (isStaleRun(whole[run.executionId], run)) return
    whole[run.executionId] = run
    const { steps, subject: _subject, ...summary } = run
    const others = (byAutomation[run.automationId] ?? []).filter(
      known => known.executionId !== run.executionId,
    )
    byAutomation[run.automationId] = [{ ...summary, stepCount: steps.length }, ...others]
      .toSorted((a, b) => b.startedAtMs - a.startedAtMs)
      .slice(0, MAX_RUNS)
  }
  async function attempt(work: () => Promise<unknown>): Promise<void> {
    try {
      await work()
    } catch (error) {
      recordError(state, 'automations', error)
    }
  }
  const operations: AutomationRuns = {
    refreshAutomationDebugRuns: automationId =>
      attempt(async () => {
        const runs = await invokeBackend('list_automation_debug_runs', { automationId, limit: MAX_RUNS })
        state.automationRuns.byAutomation[automationId] = runs
      }),
    loadAutomationDebugRun: executionId =>
      attempt(async () => {
        const run = await invokeBackend('get_automation_debug_run', { executionId })
        if (run) accept(run)
      }),
    cancelAutomationExecution: executionId =>
      attempt(() => invokeBackend('cancel_automation_execution', { executionId })),
    killAutomationDebugStepProcess: (executionId, stepId) =>
      attempt(() => invokeBackend('kill_automation_debug_step_process', { executionId, stepId })),
    isAutomationRunning: automationId =>
      state.automationRuns.byAutomation[automationId]?.some(({ status }) => status === 'running') ?? false,
  }
  return { operations, accept }
}
