/** Why a prompt was refused: the agent's budget is spent. */
export interface AiUsageBudgetBlock {
  providerId: string
  windowId: string
  action: 'notify' | 'askFirst' | 'block'
  spentUsd: number
  budgetUsd: number
  resetsAtMs: number
}
/** Begins the error that carries the rest as JSON. */
export const BUDGET_BLOCKED = 'ai-usage:budget-blocked:'
