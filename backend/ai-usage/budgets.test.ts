import { expect, test } from 'vitest'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { Documents } from '../storage/documents.ts'
import { findSpentBudget, noteCost } from './budgets.ts'

test('a spent budget refuses prompts until the day or week ends, unless it is set to notify only', () => {
  const stored = new Map<string, unknown>()
  const documents = {
    get: (kind: string, id: string) => stored.get(`${kind}:${id}`),
    put: (kind: string, id: string, value: unknown) => stored.set(`${kind}:${id}`, value),
  } as unknown as Documents
  const at = (day: number) => new Date(2026, 2, day, 15).getTime()
  const budgets = (settings: Partial<AppSettings>) => (agent: string, day: number) =>
    findSpentBudget(documents, settings, agent, at(day))
  // March 2nd is a Monday, on which a week begins.
  noteCost(documents, 'a', 3, at(3))
  noteCost(documents, 'b', 4, at(4))
  const daily = budgets({ aiUsageDailyBudgets: { a: 3 } })
  expect(daily('a', 3)).toEqual({
    providerId: 'a',
    windowId: 'budget:daily',
    action: 'askFirst',
    spentUsd: 3,
    budgetUsd: 3,
    resetsAtMs: new Date(2026, 2, 4).getTime(),
  })
  expect([daily('a', 4), daily('b', 4)]).toEqual([null, null])
  // Another account of the same agent has a budget of its own.
  expect(daily('a#work', 3)).toBeNull()
  const weekly = budgets({ aiUsageWeeklyCap: 7, aiUsageBudgetAction: 'block' })
  expect(weekly('c', 8)).toMatchObject({
    windowId: 'budget:weekly',
    resetsAtMs: new Date(2026, 2, 9).getTime(),
  })
  expect(weekly('c', 9)).toBeNull()
  expect(budgets({ aiUsageWeeklyCap: 1, aiUsageBudgetAction: 'notify' })('a', 4)).toBeNull()
  // With a subscription, nothing has to be paid for each use, so there is no budget.
  stored.set('agent-auth:sign-ins', { a: { kind: 'api_key' }, 'a#work': { kind: 'subscription' } })
  expect([weekly('a', 4)?.windowId, weekly('a#work', 4)]).toEqual(['budget:weekly', null])
})
