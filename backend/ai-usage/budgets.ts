import { type AiUsageBudgetBlock, BUDGET_BLOCKED } from '@shared/ai-usage/budget-block.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { Documents } from '../storage/documents.ts'
import { billingOf } from './billing.ts'

const KIND = 'ai-spending'
const WEEK_DAYS = 7

/** Cost of each agent on one day, in US dollars. */
type Spending = Record<string, number>

/** Returns the beginning of a day in the person's time zone. */
export function startOfDay(now: number, days = 0): Date {
  const day = new Date(now)
  day.setHours(0, 0, 0, 0)
  day.setDate(day.getDate() + days)
  return day
}
const nameOf = (day: Date) =>
  [day.getFullYear(), day.getMonth() + 1, day.getDate()].map(part => `${part}`.padStart(2, '0')).join('-')
const readDay = (documents: Documents, day: Date) => documents.get<Spending>(KIND, nameOf(day)) ?? {}

export function noteCost(documents: Documents, agentId: string, costUsd: number, now: number): void {
  if (!(costUsd > 0)) return
  const day = startOfDay(now)
  const spent = readDay(documents, day)
  documents.put(KIND, nameOf(day), { ...spent, [agentId]: (spent[agentId] ?? 0) + costUsd })
}

export interface BudgetWindow {
  id: 'budget:daily' | 'budget:weekly'
  spentUsd: number
  budgetUsd: number
  resetsAtMs: number
}
/**
 * Returns the budgets of an agent, and how much of each is spent. With a subscription there are none, because nothing has to be
 * paid for each use.
 */
export function readBudgets(
  documents: Documents,
  settings: Partial<AppSettings>,
  agentId: string,
  now: number,
): BudgetWindow[] {
  const { aiUsageDailyBudgets = {}, aiUsageWeeklyCap } = settings
  const windows: BudgetWindow[] = []
  if (billingOf(documents, agentId) === 'plan') return windows
  const budgetUsd = (aiUsageDailyBudgets as Record<string, number | undefined>)[agentId]
  if (typeof budgetUsd === 'number') {
    const spentUsd = readDay(documents, startOfDay(now))[agentId] ?? 0
    windows.push({ id: 'budget:daily', spentUsd, budgetUsd, resetsAtMs: startOfDay(now, 1).getTime() })
  }
  if (typeof aiUsageWeeklyCap === 'number') {
    // Counts the days since Monday, on which a week begins.
    const since = (startOfDay(now).getDay() + WEEK_DAYS - 1) % WEEK_DAYS
    const days = Array.from({ length: since + 1 }, (_, i) => readDay(documents, startOfDay(now, i - since)))
    const spentUsd = days.flatMap(spent => Object.values(spent)).reduce((sum, cost) => sum + cost, 0)
    const resetsAtMs = startOfDay(now, WEEK_DAYS - since).getTime()
    windows.push({ id: 'budget:weekly', spentUsd, budgetUsd: aiUsageWeeklyCap, resetsAtMs })
  }
  return windows
}

/** Returns the agent's budget if it is spent, and the person wants to be asked then or blocked. */
export function findSpentBudget(
  documents: Documents,
  settings: Partial<AppSettings>,
  agentId: string,
  now: number,
): AiUsageBudgetBlock | null {
  const { aiUsageBudgetAction: action = 'askFirst' } = settings
  if (action === 'notify') return null
  const spent = readBudgets(documents, settings, agentId, now).find(
    ({ budgetUsd, spentUsd }) => spentUsd >= budgetUsd,
  )
  if (!spent) return null
  const { id: windowId, ...amounts } = spent
  return { providerId: agentId, windowId, action, ...amounts }
}
/** Returns an error that contains everything the page needs to ask the person. */
export const toBudgetError = (block: AiUsageBudgetBlock): Error =>
  new Error(BUDGET_BLOCKED + JSON.stringify(block))
/** Throws if a budget is spent, unless the person has agreed to exceed it. */
export function requireBudget(spent: AiUsageBudgetBlock | null, isAgreed = false): void {
  if (!spent || (isAgreed && spent.action !== 'block')) return
  throw spent.action === 'block' ? new Error(BUDGET_SPENT) : toBudgetError(spent)
}
/** Message for places in which nobody can be asked. */
export const BUDGET_SPENT =
  'The budget for this agent is spent. Raise it in Settings › AI usage, or wait until it begins anew.'
