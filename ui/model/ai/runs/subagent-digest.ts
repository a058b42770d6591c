/*
 * Sums up how a group of subagents ended, once all that count have come to rest. Retried runs are
 * dropped first, then the rest is sorted by label into done and unsuccessful.
 */
import { subagentEntryStatus } from './run-labels.ts'
import type { AiRunTreeEntry } from './run-tree.ts'

export interface SubagentDigest {
  total: number
  done: AiRunTreeEntry[]
  unsuccessful: AiRunTreeEntry[]
  summary: string
}
const UNSUCCESSFUL = ['failed', 'stopped', 'timed out']

/** Outcomes of a turn's subagents; null while any of them runs or needs input. */
export function summarizeSubagentDigest(
  entries: readonly AiRunTreeEntry[],
  needsYou: (sessionId: string) => boolean,
): SubagentDigest | null {
  // If run b is a retry of run a, only b counts, so a failure that was retried with success
  // doesn't appear.
  const retried = new Set(entries.flatMap(({ run }) => run?.retryOf ?? []))
  const kept = entries.filter(({ run }) => !run || !retried.has(run.runId))
  if (kept.some(({ sessionId, state }) => needsYou(sessionId) || state?.kind !== 'idle')) return null
  const labelOf = (entry: AiRunTreeEntry) => {
    // Waiting entries were ruled out above, hence `false`. "reported back" and "idle" both become
    // "done".
    const { label } = subagentEntryStatus(entry, false)
    return UNSUCCESSFUL.includes(label) ? label : 'done'
  }
  // Fixes the order of the summary, as in "3 done · 1 failed"; labels with a count of zero are
  // left out.
  const counts = ['done', ...UNSUCCESSFUL].map(
    label => [kept.filter(entry => labelOf(entry) === label).length, label] as const,
  )
  return {
    total: kept.length,
    done: kept.filter(entry => labelOf(entry) === 'done'),
    unsuccessful: kept.filter(entry => labelOf(entry) !== 'done'),
    summary: counts.flatMap(([count, label]) => (count ? [`${count} ${label}`] : [])).join(' · '),
  }
}
