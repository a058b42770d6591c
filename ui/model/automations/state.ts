type Open = Record<string, unknown>

/** Automation runs. */
export interface AutomationsAreaState {
  automationDebug: {
    runSummariesByAutomationId: Record<string, Open>
    runsByExecutionId: Record<string, Open>
    loadingAutomationIds: Set<string>
    loadingExecutionIds: Set<string>
    killingStepIds: Set<string>
    error: string | null
  }
  automationRuns: { runningAutomationIdByExecutionId: Record<string, string> }
}

export function defaultAutomationsAreaState(): AutomationsAreaState {
  return {
    automationDebug: {
      runSummariesByAutomationId: {},
      runsByExecutionId: {},
      loadingAutomationIds: new Set(),
      loadingExecutionIds: new Set(),
      killingStepIds: new Set(),
      error: null,
    },
    automationRuns: { runningAutomationIdByExecutionId: {} },
  }
}
