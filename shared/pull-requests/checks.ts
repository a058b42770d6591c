import type { ForgeRef } from '../forge-refs.ts'
import type { ForgeItemId } from './item-id.ts'
import type { ChecksStatus } from './records.ts'

export type CheckConclusion =
  | 'success'
  | 'skipped'
  | 'neutral'
  | 'failure'
  | 'timed_out'
  | 'cancelled'
  | 'action_required'
  | 'startup_failure'
  | 'error'

/** What a forge, or a program beside it, says of a commit. */
export interface CheckRun {
  /** Absent when it can't be run again by itself. */
  id?: ForgeItemId
  /** The forge's own sort of check, handed back to run it again. */
  kind?: string
  name: string
  /** Anything but "completed" has not ended. */
  status: 'completed' | 'in_progress' | 'queued'
  conclusion: CheckConclusion | null
  htmlUrl: string | null
  detailsUrl: string | null
  appSlug: string | null
  appName: string | null
  required: boolean
  startedAt: string | null
  completedAt: string | null
}
export interface CommitChecks extends ForgeRef {
  runs: CheckRun[]
  /** The forge doesn't know the commit. */
  unavailableReason?: 'missingCommit'
}
export interface PullRequestChecks extends CommitChecks {
  repoFullName: string
  number: number
  /** Of all of them together. */
  status: ChecksStatus
  fetchedAtMs: number
}

/** What is run again: the failed jobs of a workflow's run, or one check. */
export type CheckRerunTarget =
  | { kind: 'actionsRun'; runId: number }
  | { kind: 'checkRun'; checkRunId: ForgeItemId; checkKind?: string }

export const FAILING_CONCLUSIONS: ReadonlySet<CheckConclusion> = new Set([
  'failure',
  'timed_out',
  'cancelled',
  'action_required',
  'startup_failure',
  'error',
])

/** One word for many checks. */
export function summarizeChecksStatus(
  runs: readonly Pick<CheckRun, 'status' | 'conclusion'>[],
): ChecksStatus {
  if (!runs.length) return 'none'
  if (
    runs.some(run => run.status === 'completed' && run.conclusion && FAILING_CONCLUSIONS.has(run.conclusion))
  )
    return 'failing'
  return runs.some(run => run.status !== 'completed') ? 'pending' : 'passing'
}
