import type { AutomationDebugRun, AutomationDebugRunSummary } from '@shared/automations/records.ts'

/** Automations and their runs. */
export interface AutomationsAreaState {
  automationRuns: {
    /** The newest first. */
    byAutomation: Record<string, AutomationDebugRunSummary[]>
    /** Those that were looked at, or have run since the page began. */
    whole: Record<string, AutomationDebugRun>
  }
}

export function defaultAutomationsAreaState(): AutomationsAreaState {
  return { automationRuns: { byAutomation: {}, whole: {} } }
}
