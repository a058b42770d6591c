/*
 * Turns the facts about a pull request into what the page may offer: flags for the buttons, the
 * reason why merging is blocked, and the texts of the confirmations. listActions first settles
 * whether the pull request is open, then asks blockedReason, and derives the merge flags from
 * both. Nothing is fetched or changed here, so the answer is only as fresh as the facts passed in.
 */
import { quoteShellWord } from '@shared/terminals/blocks/prompt-submission.ts'
import type { ForgeTerminology } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestActions } from '@shared/pull-requests/records.ts'
import type { PullRequestFacts } from './forges/forge.ts'

/** Whether a pull request certainly has conflicts. Some forges only report that it can't be merged now. */
export const hasConflicts = ({ mergeable, mergeableState }: PullRequestFacts['detail']): boolean =>
  mergeableState === 'dirty' || (mergeable === false && mergeableState !== 'unmergeable')

/** Explains why the forge wouldn't merge a pull request now, and what to do about it. Null if nothing is in the way. */
function blockedReason({ detail, rights }: PullRequestFacts, noun: string, remote: string): string | null {
  // The first match wins, so the order decides which advice is shown. With mergeable false and the
  // state "behind", hasConflicts is true and the person reads about conflicts, not about missing
  // commits.
  const { summary, mergeableState, baseRef } = detail
  if (rights.queued) return `This ${noun} waits in the merge queue. It is merged when its turn comes.`
  if (!rights.merge) return 'You may not merge into this repository. Ask somebody who may write to it.'
  if (summary.draft) return `This ${noun} is a draft. Mark it as ready for review first.`
  // The names are quoted because the person is asked to run these commands in a shell, where
  // special characters in a branch name would otherwise be interpreted.
  if (hasConflicts(detail))
    return `It has conflicts with ${baseRef}. Check it out, run "git fetch ${quoteShellWord(remote)}" and "git merge ${quoteShellWord(`${remote}/${baseRef}`)}" in a terminal there, resolve them and push.`
  if (mergeableState === 'unmergeable')
    return `It has conflicts with ${baseRef}, or the check for them isn't over yet. Look again in a minute.`
  if (mergeableState === 'behind') return `The branch lacks commits of ${baseRef}. Update it first.`
  if (mergeableState === 'blocked') return 'Required checks or reviews are still missing.'
  return null
}

export function listActions(
  facts: PullRequestFacts,
  /** Name of the remote into whose repository the pull request is merged. */
  remote: string,
  terms: ForgeTerminology = {},
): PullRequestActions {
  const { detail, rights } = facts
  const { summary, baseRef, headRef } = detail
  const noun = terms.pullRequestNoun ?? 'pull request'
  const name = `${noun} ${terms.pullRequestPrefix ?? '#'}${summary.number}`
  const isOpen = summary.state === 'open' && !summary.merged
  const reason = isOpen ? blockedReason(facts, noun, remote) : null
  // A known reason goes before an unfinished check: with mergeable null and the state "blocked",
  // the person sees the reason and no checking. Without a reason, null means that the forge hasn't
  // decided yet.
  const isChecking = isOpen && !reason && (detail.mergeable === null || detail.mergeableState === 'unknown')
  const change = rights.update && isOpen
  // Only an explicit false forbids reopening. A forge that leaves the right undefined counts as
  // allowing it.
  const mayReopen = rights.update && rights.reopen !== false
  // Doubts don't block a merge. They are appended to the confirmation, hence the leading spaces,
  // and a single one turns its button to the warning colour.
  const doubts = [
    summary.checks === 'pending' && ' Its checks are still running.',
    summary.checks === 'failing' && ' Not all of its checks have passed.',
    summary.reviewDecision === 'changesRequested' && ' A review asks for changes.',
  ].filter(Boolean)
  // For an open pull request, exactly one of these holds: canMerge, mergeabilityChecking or a
  // mergeBlockedReason. Auto-merge doesn't depend on the reason, so it can be offered while checks
  // are still missing.
  return {
    showMerge: isOpen && !summary.draft,
    canMerge: isOpen && !reason && !isChecking,
    canEnableAutoMerge: isOpen && !summary.draft && rights.enableAutoMerge && !detail.autoMerge,
    autoMerge: isOpen && detail.autoMerge !== null,
    mergeabilityChecking: isChecking,
    mergeBlockedReason: reason,
    mergesLater: rights.mergeQueue === true,
    mergeMethods: rights.mergeMethods,
    mergeConfirmation: {
      title: rights.mergeQueue ? `Add ${name} to the merge queue?` : `Merge ${name}?`,
      description: [
        rights.mergeQueue
          ? `It is merged into ${baseRef} when its turn comes.`
          : `The changes of ${headRef} become part of ${baseRef}.`,
        ...doubts,
      ].join(''),
      confirmLabel: rights.mergeQueue ? 'Add to Queue' : 'Merge',
      cancelLabel: 'Cancel',
      confirmColor: doubts.length ? 'warning' : 'primary',
    },
    deleteBranchOnMergeDefault: rights.deleteBranchOnMerge && rights.deleteHeadBranch,
    // The branch can't be deleted right away if there is a merge queue, because the queue still needs it.
    canDeleteHeadBranch: rights.deleteHeadBranch && !rights.mergeQueue,
    canMarkReady: change && rights.draft && summary.draft,
    canConvertToDraft: change && rights.draft && !summary.draft,
    canEditMetadata: rights.update || rights.label,
    canClose: change,
    closeConfirmation: {
      title: `Close ${name}?`,
      description: `Its changes are not merged. It ${mayReopen ? 'can' : "can't"} be reopened later.`,
      confirmLabel: 'Close',
      cancelLabel: 'Cancel',
      confirmColor: 'error',
    },
    canReopen: mayReopen && !isOpen && !summary.merged,
  }
}
