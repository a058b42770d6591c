/*
 * Checks the grouping of threads against a fixed moment, 15:00 on June 17, 2026. The summaries are
 * listed out of order, several of them right at a border between groups, and `group` reduces the
 * result to labels and ids. Dates are built in local time, as in the grouping itself, so the
 * outcome doesn't depend on the time zone.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { expect, test } from 'vitest'
import { groupAiThreadsByRecency } from './thread-recency.ts'

const now = new Date(2026, 5, 17, 15).getTime()
const at = (day: number, hour = 0, ms = 0) => new Date(2026, 5, day, hour, 0, 0, ms).toISOString()
const thread = (title: string, updatedAt: string, more: Partial<AiThreadSummary> = {}) =>
  ({ threadId: title, title, updatedAt, purpose: 'orvo', cwd: '', ...more }) as AiThreadSummary
const shop = { id: 'shop', path: '/shop' } as Project

/**
 * 'week' is at midnight on June 11, the first moment of the last seven days, and 'old' is one hour
 * before it. 'asks' is pinned too, which shows that needing input outranks a pin.
 */
const summaries = [
  thread('old', at(10, 23)),
  thread('week', at(11)),
  thread('yesterday', at(16, 23, 0)),
  thread('midnight', at(17)),
  thread('asks', at(1), { activity: 'planReady', pinned: true }),
  thread('kept', at(2), { pinned: true, firstPrompt: 'Tidy the Cart' }),
  thread('shop', at(17, 9), { projectRootPath: '/shop' }),
  thread('gone', at(17), { archived: true }),
  thread('of an agent', at(17), { purpose: 'default' }),
]
const group = (query: string, activeSpace: string | null = null) =>
  groupAiThreadsByRecency({
    summaries,
    query,
    now,
    orvoOnly: true,
    activeSpace,
    getProjectForCwd: cwd => (cwd === '/shop' ? shop : null),
  }).map(({ label, rows }) => [label, ...rows.map(({ entry }) => entry.id)])

test('threads are grouped by calendar day, below those that need input or are pinned', () => {
  expect(group('')).toEqual([
    ['Needs you', 'asks'],
    ['Pinned', 'kept'],
    ['Today', 'shop', 'midnight'],
    ['Yesterday', 'yesterday'],
    ['Last 7 days', 'week'],
    ['Older', 'old'],
  ])
})
test('a search also matches the first prompt, and an active project limits the list to its threads', () => {
  expect(group(' cart ')).toEqual([['Pinned', 'kept']])
  expect(group('', 'shop')).toEqual([['Today', 'shop']])
})
