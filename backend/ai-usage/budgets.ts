import { baseAgentId } from '@shared/agent-ids.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { Documents } from '../storage/documents.ts'

const KIND = 'ai-spending'
const WEEK_DAYS = 7

/** What each agent cost on one day, in US dollars. */
type Spending = Record<string, number>

/** Days begin where the person is. */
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
  const [day, agent] = [startOfDay(now), baseAgentId(agentId)]
  const spent = readDay(documents, day)
  documents.put(KIND, nameOf(day), { ...spent, [agent]: (spent[agent] ?? 0) + costUsd })
}

export interface BudgetWindow {
  id: 'budget:daily' | 'budget:weekly'
  spentUsd: number
  budgetUsd: number
  resetsAtMs: number
}
/** The person's budgets that count for an agent, with what is spent of them. */
export function readBudgets(
  documents: Documents,
  settings: Partial<AppSettings>,
  agentId: string,
  now: number,
): BudgetWindow[] {
  const { aiUsageDailyBudgets = {}, aiUsageWeeklyCap } = settings
  const providerId = baseAgentId(agentId)
  const windows: BudgetWindow[] = []
  const budgetUsd = (aiUsageDailyBudgets as Record<string, number | undefined>)[providerId]
  if (typeof budgetUsd === 'number') {
    const spentUsd = readDay(documents, startOfDay(now))[providerId] ?? 0
    windows.push({ id: 'budget:daily', spentUsd, budgetUsd, resetsAtMs: startOfDay(now, 1).getTime() })
  }
  if (typeof aiUsageWeeklyCap === 'number') {
    // Weeks begin on Monday.
    const since = (startOfDay(now).getDay() + WEEK_DAYS - 1) % WEEK_DAYS
    const days = Array.from({ length: since + 1 }, (_, i) => readDay(documents, startOfDay(now, i - since)))
    const spentUsd = days.flatMap(spent => Object.values(spent)).reduce((sum, cost) => sum + cost, 0)
    const resetsAtMs = startOfDay(now, WEEK_DAYS - since).getTime()
    windows.push({ id: 'budget:weekly', spentUsd, budgetUsd: aiUsageWeeklyCap, resetsAtMs })
  }
  return windows
}

/** Fails when the person's budget for an agent is spent and they want to be asked, or stopped. */
export function checkBudget(
  documents: Documents,
  settings: Partial<AppSettings>,
  agentId: string,
  now: number,
): void {
  const { aiUsageBudgetAction: action = 'askFirst' } = settings
  if (action === 'notify') return
  const spent = readBudgets(documents, settings, agentId, now).find(
    ({ budgetUsd, spentUsd }) => spentUsd >= budgetUsd,
  )
  if (!spent) return
  const { id: windowId, ...amounts } = spent
  const block = { providerId: baseAgentId(agentId), windowId, action, ...amounts }
  throw new Error(`ai-usage:budget-blocked:${JSON.stringify(block)}`)
}
