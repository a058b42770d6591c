import type { AutomationDebugRun, AutomationDebugRunSummary } from '@shared/automations/records.ts'

/** Automations and their runs. */
export interface AutomationsAreaState {
  automationRuns: {
    /** The newest first. */
    byAutomation: Record<string, AutomationDebugRunSummary[]>
    /** Those that were looked at, or have run since the page began. */
    whole: Record<string, AutomationDebugRun>
    /** Those that go on, each with its automation. */
    runningAutomationIdByExecutionId: Record<string, string>
    /** Automations whose runs are being read. */
    loading: Set<string>
    /** Steps whose process is being ended, each as `execution:step`. */
    killing: Set<string>
    /** What went wrong last with reading or ending runs. */
    error: string | null
  }
}

export function defaultAutomationsAreaState(): AutomationsAreaState {
  return {
    automationRuns: {
      byAutomation: {},
      whole: {},
      runningAutomationIdByExecutionId: {},
      loading: new Set(),
      killing: new Set(),
      error: null,
    },
  }
}
