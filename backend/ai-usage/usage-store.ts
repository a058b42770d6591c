import type {
  AiUsageBilling,
  AiUsageQuery,
  AiUsageReport,
  AiUsageToday,
  AiUsageTotals,
} from '@shared/contract/ai-usage.ts'
import { DAY_MS } from '@shared/ai-usage/usage-days.ts'
import type { Database } from '../storage/database.ts'
import type { Migration } from '../storage/migration.ts'

export const usageTables: Migration[] = [
  {
    name: 'ai-usage',
    // The table's key begins with the time, so that a report only has to read its own days.
    sql: `
      CREATE TABLE ai_usage (
        atMs INTEGER NOT NULL,
        turnId TEXT NOT NULL,
        threadId TEXT NOT NULL,
        title TEXT NOT NULL,
        projectRoot TEXT,
        providerId TEXT NOT NULL,
        model TEXT,
        modelName TEXT,
        speed TEXT,
        billing TEXT NOT NULL,
        inputTokens INTEGER NOT NULL,
        outputTokens INTEGER NOT NULL,
        costUsd REAL,
        PRIMARY KEY (atMs, turnId)
      ) WITHOUT ROWID;`,
  },
]

export interface UsedTurn {
  atMs: number
  turnId: string
  /** Id of the thread. Empty for answers that belong to none. */
  threadId: string
  title: string
  projectRoot: string | null
  providerId: string
  model: string | null
  modelName: string | null
  speed: string | null
  billing: AiUsageBilling
  inputTokens: number
  outputTokens: number
  /** Cost in US dollars, as prices were then. Null if it isn't known. */
  costUsd: number | null
}

const MAX_THREADS = 100
/** Sums for a report. `estimatedUsd` is what turns within a subscription would have cost otherwise. */
const SUMS = `
  count(*) AS turns, sum(inputTokens) AS inputTokens, sum(outputTokens) AS outputTokens, sum(costUsd) AS costUsd,
  coalesce(sum(CASE WHEN billing = 'plan' THEN costUsd END), 0) AS estimatedUsd`
const WHERE = `
  WHERE atMs >= :fromMs AND atMs < :toMs
    AND (:projectRoot IS NULL OR projectRoot = :projectRoot)
    AND (:providerId IS NULL OR providerId = :providerId)`

const toTotals = ({
  costUsd,
  estimatedUsd,
  inputTokens,
  outputTokens,
  turns,
}: AiUsageTotals): AiUsageTotals => ({
  turns,
  inputTokens,
  outputTokens,
  costUsd,
  estimatedUsd,
})

export class UsageStore {
  constructor(private readonly database: () => Database) {}

  note(turn: UsedTurn): void {
    this.database()
      .sql.prepare(
        `INSERT OR REPLACE INTO ai_usage VALUES (:atMs, :turnId, :threadId, :title, :projectRoot, :providerId, :model,
          :modelName, :speed, :billing, :inputTokens, :outputTokens, :costUsd)`,
      )
      .run(turn)
  }

  readToday(fromMs: number): AiUsageToday {
    const rows = this.database()
      .sql.prepare(`SELECT providerId, ${SUMS} FROM ai_usage WHERE atMs >= ? GROUP BY providerId`)
      .all(fromMs) as (AiUsageTotals & { providerId: string })[]
    return { byProvider: rows.map(row => [row.providerId, toTotals(row)]) }
  }

  /** Tells if a budget that began at `fromMs` lacks some turns, because nobody knows what they have cost. */
  hasUnknownCosts(providerId: string, fromMs: number): boolean {
    const { sql } = this.database()
    const found = sql
      .prepare('SELECT 1 FROM ai_usage WHERE atMs >= ? AND providerId = ? AND costUsd IS NULL LIMIT 1')
      .get(fromMs, providerId)
    return found !== undefined
  }

  report(query: AiUsageQuery): AiUsageReport {
    const { fromMs, toMs, utcOffsetMinutes } = query
    const { sql } = this.database()
    const offset = utcOffsetMinutes * 60_000
    const given = {
      fromMs,
      toMs,
      projectRoot: query.projectRoot ?? null,
      providerId: query.providerId ?? null,
      offset,
      day: DAY_MS,
    }
    type Group = Omit<UsedTurn, 'costUsd' | 'inputTokens' | 'outputTokens'> &
      AiUsageTotals & { dayIndex: number; lastTurnMs: number }
    // Reads the rows once. All parts of the report are sums of these.
    const groups = sql
      .prepare(
        `SELECT CAST((atMs + :offset) / :day AS INTEGER) AS dayIndex, threadId, projectRoot, providerId, model, modelName, speed, billing,
          max(atMs) AS lastTurnMs, title, ${SUMS}
        FROM ai_usage ${WHERE}
        GROUP BY dayIndex, threadId, projectRoot, providerId, model, modelName, speed, billing`,
      )
      .all(given) as Group[]

    const sumBy = (keyOf: (group: Group) => string) => {
      const sums = new Map<string, Group>()
      for (const group of groups) {
        const key = keyOf(group)
        const sum = sums.get(key)
        if (!sum) {
          sums.set(key, { ...group })
          continue
        }
        sum.turns += group.turns
        sum.inputTokens += group.inputTokens
        sum.outputTokens += group.outputTokens
        sum.estimatedUsd += group.estimatedUsd
        if (group.costUsd !== null) sum.costUsd = (sum.costUsd ?? 0) + group.costUsd
        if (group.lastTurnMs > sum.lastTurnMs)
          Object.assign(sum, {
            lastTurnMs: group.lastTurnMs,
            title: group.title,
            providerId: group.providerId,
          })
      }
      return [...sums.values()].toSorted(
        (one, other) =>
          (other.costUsd ?? 0) - (one.costUsd ?? 0) ||
          other.inputTokens + other.outputTokens - one.inputTokens - one.outputTokens,
      )
    }
    const [all] = sumBy(() => '')
    const days = new Map<number, AiUsageReport['days'][number]>()
    for (const group of sumBy(({ dayIndex, providerId: id }) => `${dayIndex} ${id}`)) {
      const dayStartMs = group.dayIndex * DAY_MS - offset
      const day = days.get(dayStartMs) ?? { dayStartMs, byProvider: [] }
      day.byProvider.push([group.providerId, group.costUsd])
      days.set(dayStartMs, day)
    }
    const threads = sumBy(({ threadId }) => threadId).filter(({ threadId }) => threadId)
    const isBillKnown = groups.every(({ billing, costUsd }) => billing !== 'unknown' || !costUsd)
    const inProject = (root: string | null) => (root ? { projectRoot: root } : {})
    return {
      totals: {
        billedUsd: all ? (all.costUsd === null || !isBillKnown ? null : all.costUsd - all.estimatedUsd) : 0,
        estimatedUsd: all?.estimatedUsd ?? 0,
        inputTokens: all?.inputTokens ?? 0,
        outputTokens: all?.outputTokens ?? 0,
        turns: all?.turns ?? 0,
      },
      days: [...days.values()].toSorted((one, other) => one.dayStartMs - other.dayStartMs),
      byProject: sumBy(group => group.projectRoot ?? '').map(group => ({
        ...inProject(group.projectRoot),
        totals: toTotals(group),
      })),
      byModel: sumBy(({ billing, model, modelName, providerId: id, speed }) =>
        JSON.stringify([id, model, modelName, speed, billing]),
      ).map(({ billing, model, modelName, providerId: id, speed, ...group }) => ({
        providerId: id,
        model,
        modelName,
        ...(speed && { speed }),
        billing,
        totals: toTotals(group),
      })),
      byThread: threads
        .slice(0, MAX_THREADS)
        .map(({ lastTurnMs, projectRoot: root, providerId: id, threadId, title, ...group }) => ({
          threadId,
          title,
          ...inProject(root),
          providerId: id,
          lastTurnMs,
          totals: toTotals(group),
        })),
      threadCount: threads.length,
    }
  }
}
