import type { ForgeItemId } from './item-id.ts'

export interface ReactionSummary {
  thumbsUp: number
  thumbsDown: number
  laugh: number
  hooray: number
  confused: number
  heart: number
  rocket: number
  eyes: number
  total: number
}

/** Reactions in display order, each with its field. */
export const REACTION_CONTENTS = [
  ['+1', 'thumbsUp'],
  ['-1', 'thumbsDown'],
  ['laugh', 'laugh'],
  ['hooray', 'hooray'],
  ['confused', 'confused'],
  ['heart', 'heart'],
  ['rocket', 'rocket'],
  ['eyes', 'eyes'],
] as const satisfies readonly (readonly [string, keyof ReactionSummary])[]
export type ReactionContent = (typeof REACTION_CONTENTS)[number][0]

/** A comment in the conversation, or at a line of the diff. */
export interface CommentTarget {
  kind: 'issueComment' | 'reviewComment'
  id: ForgeItemId
}
/** For the description, the kind is "pullRequest" and the id is the pull request's number. */
export interface ReactionTarget {
  kind: CommentTarget['kind'] | 'pullRequest'
  id: ForgeItemId
}

export function summarizeReactions(counts: Iterable<readonly [string, number]>): ReactionSummary {
  const summary: ReactionSummary = {
    thumbsUp: 0,
    thumbsDown: 0,
    laugh: 0,
    hooray: 0,
    confused: 0,
    heart: 0,
    rocket: 0,
    eyes: 0,
    total: 0,
  }
  for (const [content, count] of counts) {
    const field = REACTION_CONTENTS.find(([known]) => known === content)?.[1]
    if (!field) continue
    summary[field] += count
    summary.total += count
  }
  return summary
}
