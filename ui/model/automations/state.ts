import type {
  AutomationDebugRun,
  AutomationDebugRunSummary,
  AutomationNotification,
} from '@shared/automations/records.ts'

export interface AutomationsAreaState {
  /** The latest reports of automations, the newest first. Null until they are loaded. */
  automationNotifications: AutomationNotification[] | null
  automationRuns: {
    /** Summaries by automation id, the latest first. */
    byAutomation: Record<string, AutomationDebugRunSummary[]>
    /** Complete runs, by execution id. Only those that were opened or have run since the page was loaded. */
    whole: Record<string, AutomationDebugRun>
    runningAutomationIdByExecutionId: Record<string, string>
    loading: Set<string>
    /** Steps whose process is being stopped, as `execution:step`. */
    killing: Set<string>
    error: string | null
  }
}

export function defaultAutomationsAreaState(): AutomationsAreaState {
  return {
    automationNotifications: null,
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
