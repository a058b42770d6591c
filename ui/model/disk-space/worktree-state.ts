/*
 * Gives a worktree a short text and a tone, from its owner and its lifecycle. A pull request is
 * handled first, so it shows its number even when finished and only its tone changes.
 */
import type { DiskWorktree } from '@shared/contract/disk-space.ts'
import { formatIdleSince } from './formats.ts'

export interface WorktreeState {
  text: string
  tone: 'success' | 'primary' | 'neutral'
}
/**
 * Task statuses shown as "In progress"; a task with another status reads "Planned" unless its
 * worktree is finished.
 */
const BUSY_ROLES: readonly string[] = ['implementing', 'aiReviewing', 'humanReview']

/** Describes a worktree's purpose, or since when it is finished. */
export function describeWorktreeState(
  owner: DiskWorktree['owner'],
  { kind, reason, sinceMs }: DiskWorktree['lifecycle'],
  nowMs: number,
): WorktreeState {
  const isFinished = kind === 'finished'
  if (owner.kind === 'pullRequest')
    return { text: `PR #${owner.number}`, tone: isFinished ? 'success' : 'primary' }
  if (isFinished) {
    // The lifecycle's own time comes first; the closing time is a fallback that only tasks have.
    const since = sinceMs ?? (owner.kind === 'task' ? owner.closedAtMs : undefined)
    const word = reason === 'taskDone' ? 'Done' : 'Finished'
    const text = since === undefined ? word : `${word} ${formatIdleSince(since, nowMs)}`
    return { text, tone: 'success' }
  }
  if (owner.kind === 'task')
    return BUSY_ROLES.includes(owner.statusRole)
      ? { text: 'In progress', tone: 'primary' }
      : { text: 'Planned', tone: 'neutral' }
  if (owner.kind === 'thread') return { text: 'AI thread', tone: 'neutral' }
  return { text: owner.kind === 'agentRun' ? 'Agent run' : 'Unowned', tone: 'neutral' }
}
