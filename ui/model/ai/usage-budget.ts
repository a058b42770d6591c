/** A budget that keeps a prompt from being sent. */
export interface AiUsageBudgetBlock {
  /**
   * Must not be empty, like `windowId`, or `parseBudgetBlockedError` rejects the block.
   */
  providerId: string
  windowId: string
  action: 'notify' | 'askFirst' | 'block'
  spentUsd: number
  budgetUsd: number
  resetsAtMs: number
}
const PREFIX = 'ai-usage:budget-blocked:'
const ACTIONS = ['notify', 'askFirst', 'block']

/**
 * Expects the prefix followed by JSON, in an Error's message or a plain string. Any other value
 * gives null, as do malformed JSON and fields of the wrong type, so it can be tried on any error.
 */
export function parseBudgetBlockedError(error: unknown): AiUsageBudgetBlock | null {
  const text = error instanceof Error ? error.message : error
  if (typeof text !== 'string' || !text.startsWith(PREFIX)) return null
  try {
    const block = JSON.parse(text.slice(PREFIX.length)) as Partial<AiUsageBudgetBlock> | null
    // JSON may also be `null`, hence the first check. Zero is valid for the amounts and the time,
    // but negative numbers aren't.
    const isValid =
      block &&
      [block.providerId, block.windowId].every(id => typeof id === 'string' && id) &&
      ACTIONS.includes(block.action!) &&
      [block.spentUsd, block.budgetUsd, block.resetsAtMs].every(
        value => Number.isFinite(value) && value! >= 0,
      )
    return isValid ? (block as AiUsageBudgetBlock) : null
  } catch {
    return null
  }
}
export function budgetBlockedMessage({ budgetUsd, windowId }: AiUsageBudgetBlock, agentName: string): string {
  const period = windowId === 'budget:weekly' ? 'weekly' : 'daily'
  // `Number` drops trailing zeros after rounding: 5 gives "$5" and 2.499 gives "$2.5".
  return `${agentName} spent its $${Number(budgetUsd.toFixed(2))} ${period} budget.`
}

const WEEKDAY_TIME = { weekday: 'short', hour: '2-digit', minute: '2-digit', hour12: false } as const
export function formatUsageReset(resetsAtMs: number, nowMs: number): string {
  const left = resetsAtMs - nowMs
  if (left <= 0) return 'resets now'
  const minutes = Math.floor(left / 60_000)
  // From a full day on, the local weekday and time are shown, as in "resets Mon 14:05".
  if (minutes >= 24 * 60)
    return `resets ${new Date(resetsAtMs).toLocaleString('en-GB', WEEKDAY_TIME).replace(',', '')}`
  if (!minutes) return 'resets in <1 m'
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60]
  // Parts that are zero are left out: 90 minutes give "1 h 30 m", but 120 give "2 h".
  return `resets in ${[hours && `${hours} h`, rest && `${rest} m`].filter(Boolean).join(' ')}`
}
