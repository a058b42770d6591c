/*
 * Builds the rows that show whether a pull request can be merged: reviews, checks and
 * mergeability, in that order. The checks row is in every result, the reviews row needs a decision
 * that has a badge, and the mergeability row is left out once the pull request is merged or
 * closed. The badge and both titles of that last row depend on one text from
 * `getMergeabilityText`, where null means that nothing stands in the way.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { PullRequestChecks } from '@shared/pull-requests/checks.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import { splitShownItems } from '@/model/app/texts/text-excerpts.ts'
import { checksDetail, checksShortTitle, checksTitle, countChecksByLabel } from './checks.ts'
import { getMergeabilityText } from './mergeability.ts'
import { type PullRequestReviewerState, REVIEW_STATE_LABELS } from './reviewers.ts'
import { createToneBadge, getChecksBadge, getReviewDecisionBadge, type ToneBadge } from './tone-badges.ts'

/** A condition for merging: reviews, checks or mergeability. */
export interface MergeBoxRow {
  id: 'reviews' | 'checks' | 'mergeability'
  badge: ToneBadge
  title: string
  shortTitle: string
  detail: string | null
  /** The whole text of a shortened `detail`. */
  detailFull?: string | null
}

const CHECKS_LOADING_BADGE = createToneBadge('loader-circle', 'dimmed', 'Loading checks…')
const NO_CHECKS_BADGE = createToneBadge('circle-dashed', 'dimmed', 'No checks')
const CHECKS_UNAVAILABLE_BADGE = createToneBadge('circle-help', 'dimmed', 'Checks unavailable')
const NO_CONFLICTS = createToneBadge('check-circle-2', 'success', 'No conflicts')
const CHECKING_MERGEABILITY = createToneBadge('loader-circle', 'warning', 'Checking mergeability')
const CONFLICTS = createToneBadge('x-circle', 'error', 'Conflicts')
const NOT_READY = createToneBadge('triangle-alert', 'warning', 'Not ready to merge')

const REVIEWERS_SHOWN = 2

function reviewersDetail(
  reviewers: readonly Pick<PullRequestReviewerState, 'login' | 'state'>[],
): Pick<MergeBoxRow, 'detail' | 'detailFull'> {
  const all = reviewers.map(({ login, state }) => `${login} ${REVIEW_STATE_LABELS[state]}`)
  // If some reviewers are hidden, `detail` ends with their number, such as " +2", and `detailFull`
  // names everyone. Otherwise `detailFull` is null, because `detail` is already complete.
  const { hidden, shown } = splitShownItems(all, REVIEWERS_SHOWN)
  return {
    detail: shown.length ? shown.join(' · ') + (hidden ? ` +${hidden}` : '') : null,
    detailFull: hidden ? all.join(' · ') : null,
  }
}
function requestedReviewsDetail({
  requestedReviewers: { length },
}: Pick<PullRequestDetail, 'requestedReviewers'>): string | null {
  return length ? `${pluralizeCount(length, 'review')} requested` : null
}

export function buildChecksRow(checks: PullRequestChecks | null): MergeBoxRow {
  const row = (badge: ToneBadge): MergeBoxRow => ({
    id: 'checks',
    badge,
    title: badge.label,
    shortTitle: badge.label,
    detail: null,
  })
  // Null means that the checks haven't been loaded yet. Loaded checks whose status has no badge
  // get "No checks" further down.
  if (!checks) return row(CHECKS_LOADING_BADGE)
  if (checks.unavailableReason) return row(CHECKS_UNAVAILABLE_BADGE)
  const badge = getChecksBadge(checks.status)
  const counts = countChecksByLabel(checks.runs)
  const detail = checksDetail(counts)
  if (!badge) return { ...row(NO_CHECKS_BADGE), detail }
  return {
    id: 'checks',
    badge,
    title: checksTitle(checks.status, counts, badge),
    shortTitle: checksShortTitle(checks.status, counts, badge),
    detail,
  }
}

type Mergeable = Pick<PullRequestDetail, 'mergeable' | 'mergeableState'>
/**
 * `getMergeabilityText` tests for the same two signs, so the badge, the short title and the text
 * all say that the check is still running. Change them together.
 */
const isBeingChecked = ({ mergeable, mergeableState }: Mergeable) =>
  mergeable === null || mergeableState === 'unknown'

const MERGEABLE_STATE_LABELS: Partial<Record<string, string>> = {
  unstable: 'Mergeable',
  dirty: 'Conflicts',
  behind: 'Behind',
  blocked: 'Blocked',
  draft: 'Draft',
}
function mergeabilityShortTitle(pullRequest: Mergeable, text: string | null): string {
  // A null text, as for the state `clean`, has to return before the lookup: the table has no entry
  // for that state, and the fallback would say "Cannot merge".
  if (text === null) return NO_CONFLICTS.label
  if (isBeingChecked(pullRequest)) return 'Checking…'
  return MERGEABLE_STATE_LABELS[pullRequest.mergeableState] ?? 'Cannot merge'
}
function getMergeabilityBadge(pullRequest: Mergeable, text: string | null): ToneBadge {
  if (text === null) return NO_CONFLICTS
  if (isBeingChecked(pullRequest)) return CHECKING_MERGEABILITY
  // Only conflicts get the error tone. Other states that have a text, such as `behind` or `draft`,
  // get a warning.
  return pullRequest.mergeableState === 'dirty' ? CONFLICTS : NOT_READY
}

export function buildMergeBoxRows(
  pullRequest: PullRequestDetail,
  checks: PullRequestChecks | null,
  reviewers: readonly PullRequestReviewerState[] | null,
): MergeBoxRow[] {
  const { baseRef, mergeable, mergeableState, summary } = pullRequest
  const rows: MergeBoxRow[] = []
  const decision = getReviewDecisionBadge(summary.reviewDecision)
  // While `reviewers` is null, the detail falls back to the number of requested reviews, such as
  // "2 reviews requested".
  if (decision)
    rows.push({
      id: 'reviews',
      badge: decision,
      title: decision.label,
      shortTitle: decision.label,
      ...(reviewers ? reviewersDetail(reviewers) : { detail: requestedReviewsDetail(pullRequest) }),
    })
  rows.push(buildChecksRow(checks))
  if (summary.merged || summary.state === 'closed') return rows
  // The status of the loaded checks takes precedence, and the one in the summary fills in while
  // `checks` is null. It affects the wording only for the states `unstable` and `blocked`.
  const text = getMergeabilityText(mergeable, mergeableState, {
    reviewDecision: summary.reviewDecision,
    checks: checks?.status ?? summary.checks,
  })
  rows.push({
    id: 'mergeability',
    badge: getMergeabilityBadge(pullRequest, text),
    title: text ?? `No conflicts with ${baseRef}`,
    shortTitle: mergeabilityShortTitle(pullRequest, text),
    detail: null,
  })
  return rows
}
