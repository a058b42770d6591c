import type { ForgeTerminology } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestActions } from '@shared/pull-requests/records.ts'
import type { PullRequestFacts } from './forges/forge.ts'

/** Explains why the forge wouldn't merge a pull request now, and what to do about it. Null if nothing is in the way. */
function blockedReason({ detail, rights }: PullRequestFacts, noun: string): string | null {
  const { summary, mergeable, mergeableState, baseRef } = detail
  if (rights.queued) return `This ${noun} waits in the merge queue. It is merged when its turn comes.`
  if (!rights.merge) return 'You may not merge into this repository. Ask somebody who may write to it.'
  if (summary.draft) return `This ${noun} is a draft. Mark it as ready for review first.`
  if (mergeable === false || mergeableState === 'dirty')
    return `It has conflicts with ${baseRef}. Check it out, run "git fetch" and "git merge origin/${baseRef}" in a terminal there, resolve them and push.`
  if (mergeableState === 'behind') return `The branch lacks commits of ${baseRef}. Update it first.`
  if (mergeableState === 'blocked') return 'Required checks or reviews are still missing.'
  return null
}

export function listActions(facts: PullRequestFacts, terms: ForgeTerminology = {}): PullRequestActions {
  const { detail, rights } = facts
  const { summary, baseRef, headRef } = detail
  const noun = terms.pullRequestNoun ?? 'pull request'
  const name = `${noun} ${terms.pullRequestPrefix ?? '#'}${summary.number}`
  const isOpen = summary.state === 'open' && !summary.merged
  const reason = isOpen ? blockedReason(facts, noun) : null
  const isChecking = isOpen && !reason && (detail.mergeable === null || detail.mergeableState === 'unknown')
  const change = rights.update && isOpen
  const doubts = [
    summary.checks === 'pending' && ' Its checks are still running.',
    summary.checks === 'failing' && ' Not all of its checks have passed.',
    summary.reviewDecision === 'changesRequested' && ' A review asks for changes.',
  ].filter(Boolean)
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
      description: 'Its changes are not merged. It can be reopened later.',
      confirmLabel: 'Close',
      cancelLabel: 'Cancel',
      confirmColor: 'error',
    },
    canReopen: rights.update && rights.reopen !== false && !isOpen && !summary.merged,
  }
}
