/*
 * Derives a channel's summary and its filtered pages from the same pipeline rows. Both rest on one
 * judgement of a row's state, which looks at the first run alone, so the runs must arrive newest
 * first. That state feeds the counts, the filter for attention and the order by urgency. Nothing
 * is kept between calls.
 */
import type { PipelineChannel } from '@shared/extensions/permissions.ts'
import type {
  PipelineChannelState,
  PipelineChannelSummary,
  PipelineCounts,
  PipelineRow,
  PipelinesPage,
  PipelinesQuery,
} from '@shared/extensions/pipelines.ts'

const MAX_ATTENTION = 50
const MAX_PAGE = 200

type CountedState = Exclude<PipelineChannelState, 'idle'>
/** If there are several states, the first of these is shown. */
const STATES: readonly CountedState[] = ['failed', 'running', 'unavailable', 'succeeded']

/**
 * An unavailable row stays so whatever its last run says. A stale run that was queued or running
 * has no state, since its progress is no longer known, while a stale finished run keeps its
 * result.
 */
function stateOf({ health, runs: [run] }: PipelineRow): CountedState | null {
  if (health === 'unavailable') return 'unavailable'
  if (!run) return null
  if (run.status === 'queued' || run.status === 'running') return run.stale ? null : 'running'
  return run.status === 'failed' || run.status === 'succeeded' ? run.status : null
}
const needsAttention = (row: PipelineRow) => {
  const state = stateOf(row)
  return state !== null && state !== 'succeeded'
}
function count(rows: readonly PipelineRow[]): PipelineCounts {
  // The total includes rows without a state, so it can exceed the sum of the other four.
  const counts = { total: rows.length, running: 0, failed: 0, unavailable: 0, succeeded: 0 }
  for (const row of rows) {
    const state = stateOf(row)
    if (state) counts[state]++
  }
  return counts
}
/**
 * The rank is the position in STATES, so failed is 0 and a row without a state comes last with 4.
 * Equal ranks put the latest activity first, and the key settles what is left, so the order
 * doesn't depend on the input.
 */
function byUrgency(a: PipelineRow, b: PipelineRow): number {
  const rank = (row: PipelineRow) => {
    const state = stateOf(row)
    return state ? STATES.indexOf(state) : STATES.length
  }
  return rank(a) - rank(b) || b.lastAtMs - a.lastAtMs || a.key.localeCompare(b.key)
}

export function summarize(channel: PipelineChannel, rows: readonly PipelineRow[]): PipelineChannelSummary {
  const counts = count(rows)
  const providers = groupRows(rows, row => row.provider.installationId)
  // With three succeeded rows and one running, the state is 'running'. If all four counts are
  // zero, it is 'idle'.
  return {
    channel,
    state: STATES.find(state => counts[state]) ?? 'idle',
    counts,
    attention: rows.filter(needsAttention).toSorted(byUrgency).slice(0, MAX_ATTENTION),
    providers: [...providers].map(([key, own]) => ({ key, provider: own[0]!.provider, counts: count(own) })),
    projects: [...groupRows(rows, row => row.projectId)].map(([projectId, own]) => ({
      projectId,
      counts: count(own),
    })),
  }
}

export function pageOf(rows: readonly PipelineRow[], query: PipelinesQuery): PipelinesPage {
  // Without a query this is the empty string, which every row includes.
  const words = query.query?.trim().toLowerCase() ?? ''
  const matching = rows.filter(
    row =>
      (!query.projectId || row.projectId === query.projectId) &&
      (query.status !== 'attention' || needsAttention(row)) &&
      `${row.label}\n${row.provider.name}\n${row.runs[0]?.title ?? ''}\n${row.runs[0]?.ref?.branch ?? ''}`
        .toLowerCase()
        .includes(words),
  )
  // A Map keeps the order of insertion, so projects follow their most urgent matching row while
  // the rows of one project stay together.
  const sorted = [...groupRows(matching.toSorted(byUrgency), row => row.projectId).values()].flat()
  // The cursor is an offset into the sorted rows. Of 450 rows, the cursor "200" without a limit
  // gives rows 200 to 399 and the next cursor "400". An unreadable or negative cursor starts at 0.
  const from = Math.max(0, Number.parseInt(query.cursor ?? '0', 10) || 0)
  const end = from + Math.min(MAX_PAGE, Math.max(1, query.limit ?? MAX_PAGE))
  return {
    rows: sorted.slice(from, end),
    total: sorted.length,
    ...(end < sorted.length && { nextCursor: String(end) }),
  }
}

function groupRows<K>(rows: readonly PipelineRow[], keyOf: (row: PipelineRow) => K): Map<K, PipelineRow[]> {
  const groups = new Map<K, PipelineRow[]>()
  for (const row of rows) {
    const own = groups.get(keyOf(row))
    if (own) own.push(row)
    else groups.set(keyOf(row), [row])
  }
  return groups
}
