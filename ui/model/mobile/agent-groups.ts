/*
 * Prepares the mobile list of agent threads in two steps. Threads are first filtered, sorted by
 * their last update and put into groups by urgency, together with prompts that weren't sent. The
 * groups are then flattened into one list of captions, rows and a toggle for older threads, each
 * entry with an id that includes its kind or section. A separate check decides whether a
 * permission can be allowed directly in a row.
 */
import type { UnsentPrompt } from '@shared/contract/ai.ts'
import type { PendingSummary, AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { isAttentionEligibleThread, threadNeedsInput } from '../explorer/attention-badges.ts'

const RECENT_MS = 7 * 24 * 60 * 60_000
const MAX_RECENT = 50
/**
 * The order is the priority: if a thread has both a plan and a permission pending, its row shows
 * the permission. Other kinds of requests are never shown as `pending`.
 */
const ASKING = ['permission', 'question', 'plan', 'nextStep']

export interface MobileAgentRowModel {
  summary: AiThreadSummary
  pending: PendingSummary | null
  /** A thread of the assistant, which has its own tab. */
  orvo: boolean
  /**
   * Decides whether the row goes to `needsYou`. It is determined separately from `pending`, so
   * don't derive one from the other.
   */
  waiting: boolean
}
export interface MobileAgentGroups {
  needsYou: MobileAgentRowModel[]
  running: MobileAgentRowModel[]
  unsent: UnsentPrompt[]
  recent: MobileAgentRowModel[]
  older: MobileAgentRowModel[]
}
export type MobileAgentEntry =
  | { id: string; kind: 'caption'; label: string; count: number }
  | { id: string; kind: 'row'; section: string; row: MobileAgentRowModel }
  | { id: string; kind: 'unsent'; prompt: UnsentPrompt }
  | { id: 'older'; kind: 'olderToggle'; count: number; expanded: boolean }

function toRow(summary: AiThreadSummary): MobileAgentRowModel {
  const first = ASKING.flatMap(kind => summary.pending.find(item => item.kind === kind) ?? [])[0]
  return {
    summary,
    pending: first ?? null,
    orvo: summary.purpose === 'orvo',
    waiting: threadNeedsInput(summary),
  }
}

/** Groups threads by urgency. A search lists old threads as recent, so that matches aren't folded away. */
export function buildMobileAgentGroups(options: {
  summaries: readonly AiThreadSummary[]
  unsent?: readonly UnsentPrompt[]
  now: number
  query?: string
}): MobileAgentGroups {
  const query = options.query?.trim().toLocaleLowerCase() ?? ''
  const matchesQuery = (texts: (string | null)[]) =>
    !query || texts.some(text => text?.toLocaleLowerCase().includes(query))
  const unsent = (options.unsent ?? []).filter(({ text }) => matchesQuery([text]))
  const groups: MobileAgentGroups = { needsYou: [], running: [], unsent, recent: [], older: [] }
  const rows = options.summaries
    .filter(isAttentionEligibleThread)
    .filter(({ firstPrompt, snippet, title }) => matchesQuery([title, firstPrompt, snippet]))
    .map(summary => ({ row: toRow(summary), at: Date.parse(summary.updatedAt) }))
    .toSorted((a, b) => b.at - a.at)
  for (const { at, row } of rows) {
    // Rows arrive newest first, so the 50 places in `recent` go to the latest threads and the rest
    // become older even within the seven days. Waiting and running threads use up none of these
    // places.
    const isOld = !query && (at < options.now - RECENT_MS || groups.recent.length >= MAX_RECENT)
    // Waiting is tested first, so a busy thread that needs input appears only under `needsYou`.
    if (row.waiting) groups.needsYou.push(row)
    else if (row.summary.busy || row.summary.activity === 'streaming') groups.running.push(row)
    else groups[isOld ? 'older' : 'recent'].push(row)
  }
  return groups
}

const CAPTIONS = { needsYou: 'Needs you', running: 'Running', unsent: 'Not sent', recent: 'Recent' } as const
const toEntry = (of: MobileAgentRowModel | UnsentPrompt, section: string): MobileAgentEntry =>
  'summary' in of
    ? { id: `row:${of.summary.threadId}`, kind: 'row', section, row: of }
    : { id: `unsent:${of.id}`, kind: 'unsent', prompt: of }
export function flattenMobileAgentEntries(
  groups: MobileAgentGroups,
  showsOlder: boolean,
): MobileAgentEntry[] {
  // The key order of `CAPTIONS` is the order of the sections on screen. `older` has no caption
  // there because the toggle below takes that role. Empty groups produce no caption.
  const entries = (Object.keys(CAPTIONS) as (keyof typeof CAPTIONS)[]).flatMap((key): MobileAgentEntry[] => {
    const rows = groups[key]
    const caption = {
      id: `caption:${key}`,
      kind: 'caption' as const,
      label: CAPTIONS[key],
      count: rows.length,
    }
    return rows.length ? [caption, ...rows.map(row => toEntry(row, key))] : []
  })
  const count = groups.older.length
  if (!count) return entries
  // The toggle keeps the full count while collapsed; only the rows behind it are left out.
  const older = showsOlder ? groups.older.map(row => toEntry(row, 'older')) : []
  return [...entries, { id: 'older', kind: 'olderToggle', count, expanded: showsOlder }, ...older]
}

/** Whether the row shows enough of a permission request to allow it there. */
export function canAllowOnceInline(pending: PendingSummary | null): boolean {
  // Plan approvals and requests from subagents are excluded, as are those whose details are absent
  // or cut short. Without an `allowOnceOptionId` there would be no option to answer with.
  return (
    pending?.kind === 'permission' &&
    !pending.planApproval &&
    !pending.subagentSessionId &&
    !pending.subagentTitle &&
    !!pending.allowOnceOptionId &&
    !!pending.detailSummary &&
    pending.detailPartial !== true
  )
}
