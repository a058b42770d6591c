/** Details of a prompt that was refused because the agent's budget is used up. */
export interface AiUsageBudgetBlock {
  providerId: string
  windowId: string
  action: 'notify' | 'askFirst' | 'block'
  spentUsd: number
  budgetUsd: number
  resetsAtMs: number
}
/** Prefix of the error, followed by the details as JSON. */
export const BUDGET_BLOCKED = 'ai-usage:budget-blocked:'
