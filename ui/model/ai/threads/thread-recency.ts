/*
 * Sorts thread summaries into labeled groups for display. Threads are first filtered and ordered
 * by their last update; then each one gets its project, is tested against the active space and the
 * search, and goes into a single group. Because the order is set before the rows are handed out,
 * each group runs from newest to oldest.
 */
import {
  type AiSessionHistoryEntry,
  type AiThreadSummary,
  threadSummaryToHistoryEntry,
} from '@shared/ai/thread-summary.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { isAttentionActivity } from '../../app/status-moods.ts'
import { isListableThreadLink } from './thread-purposes.ts'

const GROUPS = ['Needs you', 'Pinned', 'Today', 'Yesterday', 'Last 7 days', 'Older'] as const

export interface RecentThread {
  entry: AiSessionHistoryEntry
  summary: AiThreadSummary
  project: Project | null
}
export interface RecencyGroup {
  label: (typeof GROUPS)[number]
  rows: RecentThread[]
}

/** Midnight some days before `now`. Subtracting 24 hours would be wrong when the clocks change. */
function midnight(now: number, daysBefore: number): number {
  const day = new Date(now)
  day.setHours(0, 0, 0, 0)
  day.setDate(day.getDate() - daysBefore)
  return day.getTime()
}

export function groupAiThreadsByRecency(options: {
  summaries: readonly AiThreadSummary[]
  query: string
  now: number
  /** Only threads with the built-in assistant. */
  orvoOnly: boolean
  activeSpace: string | null
  getProjectForCwd: (cwd: string) => Project | null | undefined
}): RecencyGroup[] {
  const { activeSpace, getProjectForCwd, now, orvoOnly } = options
  const query = options.query.trim().toLowerCase()
  // Lower bounds of Today, Yesterday and Last 7 days, newest first, so the first one that a time
  // reaches is its group. Six days back plus today makes seven calendar days.
  const starts = [midnight(now, 0), midnight(now, 1), midnight(now, 6)]
  const groups = GROUPS.map((label): RecencyGroup => ({ label, rows: [] }))

  const listed = options.summaries
    .filter(
      ({ archived, link, purpose }) =>
        !archived && (!orvoOnly || purpose === 'orvo') && isListableThreadLink(link),
    )
    .map(summary => ({ summary, at: Date.parse(summary.updatedAt) }))
    .toSorted((a, b) => b.at - a.at)
  for (const { at, summary } of listed) {
    const { activity, cwd, firstPrompt, pinned, projectRootPath, purpose, snippet, title } = summary
    // An assistant thread without a project root belongs to no project, even if its `cwd` would
    // match one.
    const isOfNone = purpose === 'orvo' && !projectRootPath
    const project = (isOfNone ? null : getProjectForCwd(projectRootPath ?? cwd)) ?? null
    if (activeSpace && activeSpace !== project?.id) continue
    if (query && ![title, firstPrompt, snippet].some(text => text?.toLowerCase().includes(query))) continue
    const since = starts.findIndex(start => at >= start)
    // Midnight on June 11, seen on June 17, misses the first two bounds and meets the third: 2 + 2
    // gives 'Last 7 days'. A time below all three gets 2 + 3, 'Older'.
    const group = isAttentionActivity(activity) ? 0 : pinned ? 1 : 2 + (since < 0 ? starts.length : since)
    groups[group]!.rows.push({ entry: threadSummaryToHistoryEntry(summary), summary, project })
  }
  return groups.filter(({ rows }) => rows.length)
}
