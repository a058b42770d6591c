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

/** A check of a commit, by the forge or another service. */
export interface CheckRun {
  /** Missing if the check can't be repeated by itself. */
  id?: ForgeItemId
  /** The forge's type of check, which is needed to repeat it. */
  kind?: string
  name: string
  /** Not finished unless it is "completed". */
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
  status: ChecksStatus
  fetchedAtMs: number
}

/** The jobs to repeat: the failed ones of a workflow run, or a single check. */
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
