/*
 * Reads a budget block out of an error's message, where it follows a fixed prefix as JSON, and
 * words it for people. Anything that doesn't fit gives null, so callers can treat it as an
 * ordinary error.
 */
import { type AiUsageBudgetBlock, BUDGET_BLOCKED } from '@shared/ai-usage/budget-block.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

const isText = (value: unknown) => typeof value === 'string' && value !== ''
const isAmount = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value >= 0

export function parseBudgetBlockedError(error: unknown): AiUsageBudgetBlock | null {
  const message = error instanceof Error ? error.message : error
  if (typeof message !== 'string' || !message.startsWith(BUDGET_BLOCKED)) return null
  try {
    const block: unknown = JSON.parse(message.slice(BUDGET_BLOCKED.length))
    if (!isPlainRecord(block) || !isText(block.providerId) || !isText(block.windowId)) return null
    if (!['notify', 'askFirst', 'block'].includes(block.action as string)) return null
    // Zero is a valid amount, but negative numbers aren't.
    if (![block.spentUsd, block.budgetUsd, block.resetsAtMs].every(isAmount)) return null
    return block as unknown as AiUsageBudgetBlock
  } catch {
    return null
  }
}
export function budgetBlockedMessage(
  { budgetUsd, windowId }: AiUsageBudgetBlock,
  providerName: string,
): string {
  // Any window other than the weekly one reads as daily.
  const period = windowId === 'budget:weekly' ? 'weekly' : 'daily'
  // `Number` drops trailing zeros, so 5.00 shows as $5.
  return `${providerName} spent its $${Number(budgetUsd.toFixed(2))} ${period} budget.`
}
