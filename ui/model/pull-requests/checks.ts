/*
 * Turns the check runs of a pull request into badges, groups, counts, titles, durations and rerun
 * targets. A run's status and conclusion are first reduced to one of six badge constants, and
 * grouping, counting and filtering build on that result. They compare badges by identity, so a
 * newly created badge with the same label wouldn't match. The counts are keyed by badge label and
 * feed the detail line and both titles.
 */
import {
  type CheckRerunTarget,
  type CheckRun,
  type PullRequestChecks,
  summarizeChecksStatus,
} from '@shared/pull-requests/checks.ts'
import type { ChecksStatus } from '@shared/pull-requests/records.ts'
import { formatDuration } from '@/model/app/texts/formats.ts'
import { createToneBadge, type ToneBadge } from './tone-badges.ts'

const RUNNING = createToneBadge('loader-circle', 'warning', 'Running')
const PASSED = createToneBadge('check-circle-2', 'success', 'Passed')
const FAILED = createToneBadge('x-circle', 'error', 'Failed')
const SKIPPED = createToneBadge('minus-circle', 'dimmed', 'Skipped')
const NEUTRAL = createToneBadge('circle', 'muted', 'Neutral')
const NO_RESULT = createToneBadge('circle', 'muted', 'No result')
const CONCLUSIONS: Partial<Record<string, ToneBadge>> = {
  success: PASSED,
  skipped: SKIPPED,
  neutral: NEUTRAL,
}
/**
 * Has to contain every badge that checkRunBadge can return: groupCheckRunsByBadge walks this list,
 * so runs with an absent badge would vanish from its result.
 */
const BY_URGENCY = [FAILED, RUNNING, PASSED, SKIPPED, NEUTRAL, NO_RESULT]
const BY_COUNT = [PASSED, FAILED, RUNNING, SKIPPED, NEUTRAL, NO_RESULT]
const CHECK_LABEL_ORDER: readonly string[] = BY_COUNT.map(({ label }) => label)

type Judged = Pick<CheckRun, 'status' | 'conclusion'>

export function checkRunBadge({ conclusion, status }: Judged): ToneBadge {
  if (status !== 'completed') return RUNNING
  // A conclusion that isn't in the table counts as failed, so "timed_out" or an unfamiliar value
  // is shown as a failure instead of being overlooked.
  return conclusion ? (CONCLUSIONS[conclusion] ?? FAILED) : NO_RESULT
}
/** How long a check took, or has taken so far; null if it hasn't started. */
export function formatCheckDuration(
  { completedAt, startedAt }: Pick<CheckRun, 'startedAt' | 'completedAt'>,
  nowMs: number,
): string | null {
  const start = Date.parse(startedAt ?? '')
  const end = Date.parse(completedAt ?? '')
  // Parsing an empty string gives NaN. A missing end is replaced by the current time, while a
  // missing start makes the result NaN, which fails the comparison below and gives null. A start
  // at 10,000 ms and an end at 12,600 ms give 3 seconds.
  const seconds = Math.round(((Number.isNaN(end) ? nowMs : end) - start) / 1000)
  return seconds >= 0 ? formatDuration(seconds * 1000) : null
}

export function groupCheckRunsByBadge<Run extends Judged>(
  runs: readonly Run[],
): { badge: ToneBadge; runs: Run[] }[] {
  return BY_URGENCY.map(badge => ({ badge, runs: runs.filter(run => checkRunBadge(run) === badge) })).filter(
    group => group.runs.length,
  )
}

export interface CheckGroup {
  key: string
  label: string
  status: ChecksStatus
  runs: CheckRun[]
}

export function groupChecksByApp(runs: readonly CheckRun[]): CheckGroup[] {
  const groups = new Map<string, CheckGroup>()
  for (const run of runs) {
    const key = run.appSlug || 'statuses'
    const group = groups.get(key)
    // The first run of a group fixes its label, and groups keep the order in which their first
    // runs appear.
    if (group) group.runs.push(run)
    else groups.set(key, { key, label: run.appName || run.appSlug || 'Checks', status: 'none', runs: [run] })
  }
  // The status "none" set above is only a placeholder, because the summary needs all runs of the
  // group.
  for (const group of groups.values()) group.status = summarizeChecksStatus(group.runs)
  return [...groups.values()]
}

const RERUNNABLE_CONCLUSIONS: ReadonlySet<string | null> = new Set(['failure', 'cancelled', 'timed_out'])

/** Id of the workflow run in the URL of a GitHub Actions job. */
function actionsRunIdFromUrl(detailsUrl: string | null | undefined): number | null {
  // A path with "/actions/runs/42/job/7" gives 42. Without a match, Number(undefined) is NaN,
  // which the next line turns into null, as it does an id too large to be exact.
  const id = Number(/\/actions\/runs\/(\d+)\/job\//.exec(detailsUrl ?? '')?.[1])
  return Number.isSafeInteger(id) && id > 0 ? id : null
}
/** Identifies a check for running it again; null if that isn't possible. */
export function rerunTarget(run: CheckRun): CheckRerunTarget | null {
  if (run.status !== 'completed' || !RERUNNABLE_CONCLUSIONS.has(run.conclusion)) return null
  const runId = actionsRunIdFromUrl(run.detailsUrl)
  // The workflow run takes precedence over the check's own id, so two failed jobs of one workflow
  // run give the same target.
  if (runId) return { kind: 'actionsRun', runId }
  if (!run.id) return null
  return { kind: 'checkRun', checkRunId: run.id, ...(run.kind && { checkKind: run.kind }) }
}

export interface CheckCounts {
  byLabel: Partial<Record<string, number>>
  /** Failed checks without which the forge doesn't allow a merge. */
  requiredFailed: number
}
export function countChecksByLabel(runs: readonly CheckRun[]): CheckCounts {
  const counts: CheckCounts = { byLabel: {}, requiredFailed: 0 }
  for (const run of runs) {
    const badge = checkRunBadge(run)
    counts.byLabel[badge.label] = (counts.byLabel[badge.label] ?? 0) + 1
    // Counted in addition to the label above, so requiredFailed can't exceed the number of failed
    // checks.
    if (badge === FAILED && run.required) counts.requiredFailed++
  }
  return counts
}
/** Counts the checks by result, for example "3 passed · 1 failed"; null without checks. */
export function checksDetail({ byLabel }: CheckCounts): string | null {
  const parts = CHECK_LABEL_ORDER.flatMap(label =>
    byLabel[label] ? `${byLabel[label]} ${label.toLowerCase()}` : [],
  )
  return parts.join(' · ') || null
}

export function checksTitle(
  status: ChecksStatus,
  { byLabel, requiredFailed }: CheckCounts,
  badge: ToneBadge,
): string {
  const failed = byLabel.Failed ?? 0
  if (status === 'pending') return 'Checks running'
  if (status !== 'failing') return 'All checks passed'
  // The status comes separately from the counts, so it can be failing while no run is counted as
  // failed. The badge then supplies the text.
  if (!failed) return badge.label
  // The word "required" appears only if it holds for all failures: 2 failed with 2 required gives
  // "2 required checks failed", but with 1 required "2 checks failed".
  return `${failed} ${requiredFailed === failed ? 'required ' : ''}${failed === 1 ? 'check' : 'checks'} failed`
}
export function checksShortTitle(status: ChecksStatus, { byLabel }: CheckCounts, badge: ToneBadge): string {
  if (status === 'pending') return 'Checks running'
  if (status !== 'failing') return 'Checks passed'
  return byLabel.Failed ? `${byLabel.Failed} failed` : badge.label
}

/** Keeps only the checks that can still block a merge. */
export function failingOrRunningChecks<Checks extends Pick<PullRequestChecks, 'runs'>>(
  checks: Checks,
): Checks {
  const matters = (run: CheckRun) => [FAILED, RUNNING].includes(checkRunBadge(run))
  return { ...checks, runs: checks.runs.filter(matters) }
}
