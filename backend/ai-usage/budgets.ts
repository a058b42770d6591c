import { baseAgentId } from '@shared/agent-ids.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { Documents } from '../storage/documents.ts'

const KIND = 'ai-spending'
const WEEK_DAYS = 7

/** What each agent cost on one day, in US dollars. */
type Spending = Record<string, number>

/** Days begin where the person is. */
function startOfDay(now: number, days = 0): Date {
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

/** Fails when the person's budget for an agent is spent and they want to be asked, or stopped. */
export function checkBudget(
  documents: Documents,
  settings: Partial<AppSettings>,
  agentId: string,
  now: number,
): void {
  const { aiUsageDailyBudgets = {}, aiUsageWeeklyCap, aiUsageBudgetAction: action = 'askFirst' } = settings
  if (action === 'notify') return
  const providerId = baseAgentId(agentId)
  const refuse = (windowId: string, spentUsd: number, budgetUsd: number, resets: Date) => {
    const block = { providerId, windowId, action, spentUsd, budgetUsd, resetsAtMs: resets.getTime() }
    throw new Error(`ai-usage:budget-blocked:${JSON.stringify(block)}`)
  }
  const daily = (aiUsageDailyBudgets as Record<string, number | undefined>)[providerId]
  const today = readDay(documents, startOfDay(now))[providerId] ?? 0
  if (typeof daily === 'number' && today >= daily) refuse('budget:daily', today, daily, startOfDay(now, 1))

  if (typeof aiUsageWeeklyCap !== 'number') return
  // Weeks begin on Monday.
  const since = (startOfDay(now).getDay() + WEEK_DAYS - 1) % WEEK_DAYS
  const days = Array.from({ length: since + 1 }, (_, i) => readDay(documents, startOfDay(now, i - since)))
  const week = days.flatMap(spent => Object.values(spent)).reduce((sum, cost) => sum + cost, 0)
  if (week >= aiUsageWeeklyCap)
    refuse('budget:weekly', week, aiUsageWeeklyCap, startOfDay(now, WEEK_DAYS - since))
}
