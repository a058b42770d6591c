/*
 * Holds the tool names, progress labels and messages for a run that groups the changes of a pull
 * request, and the check for whether a stored grouping still fits the diff.
 */
import type { PullRequestDiff } from '@shared/pull-requests/reviews.ts'
import type { StoredSemanticGrouping } from '@shared/pull-requests/semantic-grouping.ts'
import type { ReportRunTools } from '@/model/ai/runs/report-run-progress.ts'

export type SemanticGroupingStatus = 'empty' | 'loading' | 'ready' | 'error'

/**
 * The read and report tools also appear as keys in `labels`, so renaming one means changing both
 * places. The progress tool has no label.
 */
export const GROUPING_TOOLS: ReportRunTools = {
  labels: {
    list_pull_request_changed_files: 'Listing changed files',
    list_pull_request_changed_chunks: 'Listing changed chunks',
    get_pull_request_file_diff: 'Reading the diff',
    report_pull_request_semantic_groups: 'Writing the groups',
  },
  fileReadTool: 'get_pull_request_file_diff',
  progressTool: 'report_grouping_progress',
  reportTool: 'report_pull_request_semantic_groups',
}
export const GROUPING_FAILURES = {
  deniedToolsDetail: 'It kept calling tools a grouping run denies. Try another provider or model.',
  outOfTurnsDetail:
    "It stopped before reporting a grouping. Retry, or raise this script's effort in AI settings.",
  genericTitle: 'No grouping was produced',
}
export const NOT_REPORTED = 'The run finished without reporting a grouping.'
/**
 * Kept apart from the message above: here the report was made, but no stored grouping was found
 * afterwards.
 */
export const NOT_STORED = 'The run reported a grouping but none was stored.'
/**
 * Spells out the name in `GROUPING_TOOLS.reportTool`, so the two must change together.
 */
export const REPORT_REMINDER =
  'You did not call `report_pull_request_semantic_groups`, so nothing was recorded. Call it now, exactly once, with the groups you already worked out. Then stop — nothing else is needed.'

/** Whether the pull request has new commits since it was grouped. */
export function isSemanticGroupingStale(
  stored: Pick<StoredSemanticGrouping, 'headSha'> | null,
  diff: Pick<PullRequestDiff, 'headSha'> | null,
): boolean {
  // A missing grouping, diff or commit hash gives false: what can't be compared doesn't count as
  // stale.
  return !!stored?.headSha && !!diff?.headSha && stored.headSha !== diff.headSha
}
