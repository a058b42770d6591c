/** Automations that run now. */
export interface AutomationRunTracker {
  refreshRunningAutomationExecutions(): Promise<void>
}

export function createAutomationRunTracker(): AutomationRunTracker {
  return {
    async refreshRunningAutomationExecutions() {},
  }
}
