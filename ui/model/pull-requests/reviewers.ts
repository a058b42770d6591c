/*
 * Works out where each reviewer stands from the timeline and the open review requests, and picks a
 * badge for it. The timeline is folded first and the requests are laid over the result, so a new
 * request can keep the earlier verdict. Both steps share a map keyed by lowercase login, whose
 * insertion order becomes the order of the result.
 */
import type { PullRequestTimelineItem, ReviewState } from '@shared/pull-requests/records.ts'
import { createToneBadge, getReviewBadge, type ToneBadge } from './tone-badges.ts'

export interface PullRequestReviewerState {
  login: string
  avatarUrl: string | null
  state: ReviewState
  /** The review that was given before a new one was requested. */
  previousState: ReviewState | null
}

/** Reviewers in the order of their first review, then those who haven't reviewed yet. */
export function deriveReviewerStates(
  requestedReviewers: readonly string[],
  timeline: readonly PullRequestTimelineItem[],
  authorLogin: string | null,
): PullRequestReviewerState[] {
  const author = authorLogin?.toLowerCase()
  const reviewers = new Map<string, PullRequestReviewerState>()
  // Expects older entries first. Approved then commented stays approved, while approved then
  // dismissed becomes dismissed.
  for (const { authorAvatarUrl, authorLogin: login, kind, state } of timeline) {
    // Skipping pending reviews means that "pending" in the result can come only from a review
    // request.
    if (kind !== 'review' || !login || !state || state === 'pending') continue
    const key = login.toLowerCase()
    if (key === author) continue
    const known = reviewers.get(key)
    if (!known) {
      reviewers.set(key, { login, avatarUrl: authorAvatarUrl, state, previousState: null })
      continue
    }
    // A later comment revokes neither an approval nor a request for changes.
    if (state !== 'commented' || known.state === 'commented') known.state = state
    known.avatarUrl = authorAvatarUrl ?? known.avatarUrl
  }
  for (const login of requestedReviewers) {
    const key = login.toLowerCase()
    if (key === author) continue
    const known = reviewers.get(key)
    if (!known) reviewers.set(key, { login, avatarUrl: null, state: 'pending', previousState: null })
    else if (known.state !== 'pending') {
      // Must run before the state is overwritten. The check above also keeps a login that is
      // requested twice from storing "pending" as its own previous state.
      known.previousState = known.state
      known.state = 'pending'
    }
  }
  return [...reviewers.values()]
}

export const REVIEW_STATE_LABELS: Record<ReviewState, string> = {
  approved: 'approved',
  changesRequested: 'changes requested',
  commented: 'commented',
  dismissed: 'dismissed',
  pending: 'pending',
}
const AWAITING_REVIEW_BADGE = createToneBadge('clock', 'dimmed', 'Awaiting review')

export function reviewerStateBadge({
  previousState,
  state,
}: Pick<PullRequestReviewerState, 'previousState' | 'state'>): ToneBadge {
  if (state !== 'pending') return getReviewBadge(state) ?? AWAITING_REVIEW_BADGE
  if (!previousState) return AWAITING_REVIEW_BADGE
  // An earlier approval adds "· approved before" to the label. The shared badge is copied, not
  // changed.
  const label = `${AWAITING_REVIEW_BADGE.label} · ${REVIEW_STATE_LABELS[previousState]} before`
  return { ...AWAITING_REVIEW_BADGE, label }
}
