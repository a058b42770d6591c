import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildUsageRange, DAY_MS, fillUsageDays } from '@shared/ai-usage/usage-days.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { documentTables } from '../storage/documents.ts'
import { type Database, openDatabase } from '../storage/database.ts'
import { usageTables, type UsedTurn, UsageStore } from './usage-store.ts'

let folder: string
let database: Database
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-usage-'))
  database = openDatabase(folder, [...documentTables, ...usageTables], () => {})
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true })
})

test('a report sums up days, projects, models and threads, and keeps unknown costs unknown', () => {
  const store = new UsageStore(() => database)
  const now = Date.now()
  let count = 0
  const note = (change: Partial<UsedTurn>) =>
    store.note({
      atMs: now,
      turnId: `${count++}`,
      threadId: 't1',
      title: 'One',
      projectRoot: '/shop',
      providerId: 'claude-acp',
      model: 'opus',
      modelName: null,
      speed: null,
      billing: 'apiKey',
      inputTokens: 100,
      outputTokens: 10,
      costUsd: 1,
      ...change,
    })
  note({})
  note({ atMs: now - DAY_MS, billing: 'plan', costUsd: 2 })
  note({ providerId: 'codex-acp', threadId: 't2', title: 'Two', projectRoot: null, costUsd: null })
  note({ atMs: now - 9 * DAY_MS, costUsd: 99 })
  const query = buildUsageRange(7, now)
  const report = store.report(query)
  expect(report.totals).toEqual({
    billedUsd: 1,
    estimatedUsd: 2,
    inputTokens: 300,
    outputTokens: 30,
    turns: 3,
  })
  expect(fillUsageDays(report, query).map(({ byProvider }) => Object.fromEntries(byProvider))).toEqual([
    ...Array<object>(5).fill({}),
    { 'claude-acp': 2 },
    { 'claude-acp': 1, 'codex-acp': null },
  ])
  expect(report.byProject.map(({ projectRoot, totals }) => [projectRoot, totals.costUsd])).toEqual([
    ['/shop', 3],
    [undefined, null],
  ])
  expect(report.byModel.map(({ billing }) => billing)).toEqual(['plan', 'apiKey', 'apiKey'])
  expect([report.threadCount, report.byThread[0]!.totals.turns]).toEqual([2, 2])
  expect(store.report({ ...query, providerId: 'codex-acp' }).totals.billedUsd).toBeNull()
  expect(Object.fromEntries(store.readToday(query.toMs - DAY_MS).byProvider)).toMatchObject({
    'claude-acp': { costUsd: 1 },
    'codex-acp': { costUsd: null },
  })
})
