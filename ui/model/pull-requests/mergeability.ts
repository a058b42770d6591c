/*
 * Translates the mergeable flag and the state of a pull request into a sentence, or null if
 * nothing stands in the way. The context refines the wording but never decides whether the result
 * is null.
 */
import type { ChecksStatus, ReviewDecision } from '@shared/pull-requests/records.ts'

export interface MergeContext {
  reviewDecision?: ReviewDecision | null
  checks?: ChecksStatus | null
}

/**
 * The review decision wins over the checks: with requested changes and failing checks, only the
 * changes are named.
 */
function getBlockedMergeReason({ checks, reviewDecision }: MergeContext = {}): string {
  if (reviewDecision === 'changesRequested') return 'Blocked: changes requested'
  if (reviewDecision === 'reviewRequired') return 'Blocked: a review is required'
  return checks === 'failing' || checks === 'pending'
    ? 'Blocked by required checks'
    : 'Blocked by required checks or reviews'
}

/** Explains why a pull request can't be merged; null if it can. */
export function getMergeabilityText(
  mergeable: boolean | null | undefined,
  state: string,
  context?: MergeContext,
): string | null {
  // This has to come before the switch, or else the state `clean` with a flag of null would count
  // as mergeable.
  if (mergeable === null || mergeable === undefined || state === 'unknown')
    return 'Checking if it can be merged…'
  switch (state) {
    case 'clean':
    case 'has_hooks':
      return null
    case 'unstable':
      return `Mergeable, but some checks are ${context?.checks === 'pending' ? 'still running' : 'failing'}`
    case 'dirty':
      return 'Has conflicts with the base branch'
    case 'behind':
      return 'Behind the base branch'
    case 'blocked':
      return getBlockedMergeReason(context)
    case 'draft':
      return 'Draft — not ready to merge'
    default:
      return mergeable ? null : 'Cannot be merged'
  }
}
