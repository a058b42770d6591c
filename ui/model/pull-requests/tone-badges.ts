/*
 * Maps the states of pull requests, checks and reviews to badges with an icon, a tone, CSS classes
 * and a label. The badges are built once when the module loads, from a table that ties each tone
 * to its classes, and the getters only pick one. Callers therefore share the same objects and must
 * not change them.
 */
import type {
  ChecksStatus,
  PullRequestSummary,
  ReviewDecision,
  ReviewState,
} from '@shared/pull-requests/records.ts'

// The dot of an error is a diamond, as not everybody can tell red from green.
const TONES = {
  success: { class: 'text-success-strong', dotClass: 'bg-success' },
  error: { class: 'text-error-strong', dotClass: 'bg-error rounded-none! rotate-45' },
  warning: { class: 'text-warning-strong', dotClass: 'bg-warning' },
  merged: { class: 'text-merged', dotClass: 'bg-merged' },
  muted: { class: 'text-muted', dotClass: 'bg-[var(--ui-text-muted)]' },
  dimmed: { class: 'text-dimmed', dotClass: 'bg-[var(--ui-text-dimmed)]' },
} as const
/**
 * Derived from the table, so a tone added there becomes valid here without a second list.
 */
export type BadgeTone = keyof typeof TONES

/** A state shown as icon, colour and label. */
export interface ToneBadge {
  icon: string
  tone: BadgeTone
  class: string
  dotClass: string
  label: string
}
export function createToneBadge(icon: string, tone: BadgeTone, label: string): ToneBadge {
  // The name 'eye' with the tone 'muted' gives the icon 'i-lucide-eye' and the class 'text-muted'.
  return { icon: `i-lucide-${icon}`, tone, label, ...TONES[tone] }
}
/**
 * Goes by the icon alone. Of the badges in this module only the one for running checks matches, so
 * another icon there would end its spinning.
 */
export const isSpinningBadge = ({ icon }: Pick<ToneBadge, 'icon'>): boolean =>
  icon === 'i-lucide-loader-circle'

const MERGED = createToneBadge('git-merge', 'merged', 'Merged')
const CLOSED = createToneBadge('git-pull-request-closed', 'error', 'Closed')
const DRAFT = createToneBadge('git-pull-request-draft', 'muted', 'Draft')
const OPEN = createToneBadge('git-pull-request', 'success', 'Open')

export function getPullRequestStateBadge({
  draft,
  merged,
  state,
}: Pick<PullRequestSummary, 'draft' | 'merged' | 'state'>): ToneBadge {
  // Merged is tested first, so it wins whatever the state says. The draft flag counts only for a
  // pull request that is neither merged nor closed.
  if (merged) return MERGED
  if (state === 'closed') return CLOSED
  return draft ? DRAFT : OPEN
}

/**
 * The loose key type makes a lookup possibly undefined, which the getter turns into null for a
 * status that isn't listed.
 */
const CHECKS: Partial<Record<string, ToneBadge>> = {
  passing: createToneBadge('check-circle-2', 'success', 'Checks successful'),
  failing: createToneBadge('x-circle', 'error', 'Checks failed'),
  pending: createToneBadge('loader-circle', 'warning', 'Checks running'),
}
export function getChecksBadge(status: ChecksStatus | null | undefined): ToneBadge | null {
  return CHECKS[status ?? ''] ?? null
}

const APPROVED = createToneBadge('check-check', 'success', 'Approved')
const CHANGES_REQUESTED = createToneBadge('message-square-x', 'error', 'Changes requested')
const DECISIONS: Partial<Record<string, ToneBadge>> = {
  approved: APPROVED,
  changesRequested: CHANGES_REQUESTED,
  reviewRequired: createToneBadge('eye', 'muted', 'Review required'),
}
export function getReviewDecisionBadge(decision: ReviewDecision | null | undefined): ToneBadge | null {
  return DECISIONS[decision ?? ''] ?? null
}

/**
 * States of a single review. Approval and requested changes reuse the badges of the overall
 * decision, so both places look alike.
 */
const REVIEWS: Partial<Record<string, ToneBadge>> = {
  approved: APPROVED,
  changesRequested: CHANGES_REQUESTED,
  dismissed: createToneBadge('circle-slash', 'dimmed', 'Dismissed'),
  commented: createToneBadge('message-square', 'muted', 'Commented'),
}
export function getReviewBadge(state: ReviewState | null | undefined): ToneBadge | null {
  return REVIEWS[state ?? ''] ?? null
}
