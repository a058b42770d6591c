/** What the agents have used. */
export interface AiUsageSlice {
  loadAiUsageLimits(): Promise<void>
  loadAiUsageToday(): Promise<void>
}

/**
 * Both methods resolve at once and change nothing, so callers can await them.
 */
export function createAiUsageSlice(): AiUsageSlice {
  return {
    async loadAiUsageLimits() {},
    async loadAiUsageToday() {},
  }
}
