/*
 * Changes reaction counts without modifying the given objects. Counts are adjusted in a summary,
 * and the two update functions put a new summary into the timeline or into a thread's comment.
 * Each handles only its own kinds of target and returns its input for others, so a caller can pass
 * any target to both.
 */
import {
  REACTION_CONTENTS,
  type ReactionContent,
  type ReactionSummary,
  type ReactionTarget,
  summarizeReactions,
} from '@shared/pull-requests/reactions.ts'
import type { PullRequestTimelineData } from '@shared/pull-requests/records.ts'
import type { ReviewThreadsResult } from '@shared/pull-requests/reviews.ts'

/**
 * Receives null or undefined if the entry has no reactions yet, and must return a full summary
 * even then.
 */
export type ReactionsUpdate = (reactions: ReactionSummary | null | undefined) => ReactionSummary

/**
 * Maps a reaction to the summary field that counts it. The source list also sets the display
 * order.
 */
const FIELDS = new Map<ReactionContent, keyof ReactionSummary>(REACTION_CONTENTS)

function reactionCount(summary: ReactionSummary | null | undefined, content: ReactionContent): number {
  return summary?.[FIELDS.get(content)!] ?? 0
}
/**
 * Adds delta to one reaction and to the total. A missing summary starts as that of an empty list.
 */
export function adjustReactionSummary(
  summary: ReactionSummary | null | undefined,
  content: ReactionContent,
  delta: number,
): ReactionSummary {
  const known = summary ?? summarizeReactions([])
  const count = reactionCount(known, content)
  // A count can't fall below zero, and the total changes by the same limited amount. With a count
  // of 1 and a delta of -3, both lose 1.
  const change = Math.max(delta, -count)
  return {
    ...known,
    [FIELDS.get(content)!]: count + change,
    total: Math.max(0, known.total + change),
  }
}
/** Lists the reactions with a count, in display order. */
export function reactionList(
  summary: ReactionSummary | null | undefined,
): { content: ReactionContent; count: number }[] {
  return REACTION_CONTENTS.map(([content]) => ({ content, count: reactionCount(summary, content) })).filter(
    ({ count }) => count > 0,
  )
}

/** Replaces the reactions of an entry in the timeline. Returns the same object if the entry isn't there. */
export function updateTimelineReactions(
  timeline: PullRequestTimelineData,
  target: ReactionTarget,
  update: ReactionsUpdate,
): PullRequestTimelineData {
  if (target.kind === 'pullRequest') return { ...timeline, bodyReactions: update(timeline.bodyReactions) }
  if (target.kind !== 'issueComment') return timeline
  const index = timeline.entries.findIndex(({ kind, id }) => kind === 'comment' && id === target.id)
  const entry = timeline.entries[index]
  // This return is needed before the call of with: a missing entry has index -1, which would
  // replace the last entry.
  if (!entry) return timeline
  return {
    ...timeline,
    entries: timeline.entries.with(index, { ...entry, reactions: update(entry.reactions) }),
  }
}
/** Replaces the reactions of a comment in a thread. Returns the same object if no thread contains the comment. */
export function updateThreadReactions(
  result: ReviewThreadsResult,
  target: ReactionTarget,
  update: ReactionsUpdate,
): ReviewThreadsResult {
  if (target.kind !== 'reviewComment') return result
  const at = result.threads.findIndex(({ comments }) => comments.some(({ id }) => id === target.id))
  const thread = result.threads[at]
  // As above, index -1 must not reach with.
  if (!thread) return result
  const index = thread.comments.findIndex(({ id }) => id === target.id)
  // Exists, because the thread was chosen for containing this id.
  const comment = thread.comments[index]!
  const comments = thread.comments.with(index, { ...comment, reactions: update(comment.reactions) })
  // Only the changed comment, its thread and the lists around them are new; other threads keep
  // their identity.
  return { ...result, threads: result.threads.with(at, { ...thread, comments }) }
}
