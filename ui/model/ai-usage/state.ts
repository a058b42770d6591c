/**
 * Holds whether the usage details are open; they start closed.
 */
export interface AiUsageAreaState {
  usageDetailsOpen: boolean
}

export function defaultAiUsageAreaState(): AiUsageAreaState {
  return { usageDetailsOpen: false }
}
