/*
 * Builds the sentences about local checkouts of a pull request: where they are, how far they
 * differ from it, and what a reset or force push did or would do. Longer messages are put together
 * from the shorter phrases here, which start in lower case and are capitalized where they open a
 * sentence. Besides the texts, small helpers reduce a checkout to its identity, mark its
 * fast-forward as not attempted, and find the head after a force push.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { PullRequestCheckoutSyncResult } from '@shared/pull-requests/checkouts.ts'
import type { PullRequestCheckout } from './checkout-sync.ts'
import { capitalizeFirst } from '../formatters.ts'
import { shortPullRequestReference } from '../references.ts'

/** How long the status of a checkout is used before it is read again. */
export const CHECKOUT_STATUS_REUSE_MS = 10_000
/**
 * "Them" refers to untracked files, so this has to follow a sentence that mentions those.
 */
export const STASH_HINT =
  'Remove them, or stash them with git stash -u; a plain git stash leaves them where they are.'

type Place = Pick<PullRequestCheckout, 'path' | 'kind'>
type Location = Place & Pick<PullRequestCheckout, 'branch'>

export const formatCommitCount = (count: number): string => pluralizeCount(count, 'commit')

export function describeCheckoutPlace({ path, kind }: Place): string {
  // Splits at both kinds of separators and takes the last part that isn't empty: '/trees/pay/'
  // gives 'pay'. A path made of separators alone is shown as it is.
  const folder = path.split(/[/\\]/).findLast(Boolean) ?? path
  return kind === 'project' ? `the project working tree at ${folder}` : `the ${folder} environment`
}
export function describeCheckoutLocation(checkout: Location): string {
  const place = describeCheckoutPlace(checkout)
  // Without a branch, the phrase ends after the place.
  return checkout.branch ? `${place} on ${checkout.branch}` : place
}
export const describePullRequestHead = (pullId: PullRequestId, author: string | null): string =>
  `the head of pull request ${shortPullRequestReference(pullId)}${author ? `, opened by ${author}` : ''}`

/** A sentence about how many commits only the checkout has, and how many only the pull request. */
export function describeDivergence(
  place: string,
  { localAhead, remoteAhead }: Pick<PullRequestCheckout, 'localAhead' | 'remoteAhead'>,
  author: string | null,
): string {
  // Has a comma on both sides because it stands in the middle of the sentence.
  const openedBy = author ? `, opened by ${author},` : ''
  return `${capitalizeFirst(place)} has ${formatCommitCount(localAhead)} the pull request${openedBy} does not, and the pull request has ${formatCommitCount(remoteAhead)} it does not.`
}

/**
 * Returns an empty string without a former commit, so no command with a missing commit is ever
 * suggested.
 */
export const undoHint = (previousSha: string | undefined): string =>
  previousSha ? `Undo with git reset --hard ${previousSha.slice(0, 12)}.` : ''
/**
 * Names the former commit without suggesting a command, unlike undoHint.
 */
export const replacedHint = (previousSha: string | undefined): string =>
  previousSha ? `The head it replaced was ${previousSha.slice(0, 12)}.` : ''

export const checkoutIdentity = ({ path, kind }: PullRequestCheckout): Place => ({ path, kind })
export const withFastForwardNotAttempted = (checkout: PullRequestCheckout): PullRequestCheckout => ({
  ...checkout,
  fastForward: 'notAttempted',
})

/** The pull request's head after a force push from this checkout. */
export function forcePushedHeadSha({
  pushedSha,
  kind,
  path,
  repoSnapshot,
  worktrees,
}: Pick<
  PullRequestCheckoutSyncResult<Pick<GitLinkedWorktree, 'path' | 'headSha'>>,
  'pushedSha' | 'kind' | 'path' | 'repoSnapshot' | 'worktrees'
>): string | null {
  // The pushed commit is the direct answer. Otherwise the head is looked up in the state that came
  // with the result: for the project in its recent commits, for an environment in the worktree
  // with exactly the same path. If neither is there, the result is null.
  if (pushedSha) return pushedSha
  return (
    (kind === 'project'
      ? repoSnapshot?.recentCommits.find(({ head }) => head)?.sha
      : worktrees?.find(worktree => worktree.path === path)?.headSha) ?? null
  )
}

export function resetConfirmation(
  checkout: PullRequestCheckout,
  pullId: PullRequestId,
  author: string | null,
) {
  // Used in the title and in the description, so both name the same number of commits to be lost.
  const count = formatCommitCount(checkout.localAhead)
  return {
    title: `Discard ${count}?`,
    description: `Resetting ${describeCheckoutLocation(checkout)} onto ${describePullRequestHead(pullId, author)}. This throws away ${count} made there. They stay recoverable through the reflog, and nothing else does.`,
    confirmLabel: 'Reset',
    confirmColor: checkout.kind === 'project' ? 'error' : 'warning',
  } as const
}
const atStart = (checkout: Location) => capitalizeFirst(describeCheckoutLocation(checkout))
export const countChangedMessage = (checkout: Location, before: number, after: number): string =>
  `${atStart(checkout)} changed while you were choosing: ${formatCommitCount(before)} became ${formatCommitCount(after)}. Nothing was done — choose again from the notice, which now shows the new count.`
export const trackedChangesMessage = (checkout: Location): string =>
  `${atStart(checkout)} has uncommitted changes to tracked files, which a reset or a rebase there would overwrite. Commit or stash them, then choose again.`
export const unconfirmedStateMessage = (checkout: Location): string =>
  `Could not confirm the current state of ${describeCheckoutLocation(checkout)}, so nothing was changed. Refresh and try again.`
