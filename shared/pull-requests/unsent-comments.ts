import type { ForgeItemId } from './item-id.ts'
import type { PullRequestId } from './pull-request-id.ts'

interface Draft {
  path: readonly unknown[]
  value: unknown
}
interface LineDraft {
  anchor: { path: string; side: string; line: number } | null
  body: string
}
/** A thread, or a line of a diff. */
type Spot = readonly [thread: ForgeItemId] | readonly [path: string, side: string, line: number]

/** Key of a comment draft in the conversation. */
export const conversationKey = (projectId: string, repoFullName: string, number: number): string =>
  JSON.stringify([projectId, repoFullName, number])
/** Key of a comment draft at a place in the diff. */
export const diffCommentKey = (projectId: string, pullId: PullRequestId, ...spot: Spot): string =>
  JSON.stringify([projectId, pullId, ...spot])
/** Tells if a key belongs to a comment in the diff, and not to one in the conversation, whose key has the number in another place. */
export const isDiffCommentKey = (key: string): boolean => /#\d+$/.test((JSON.parse(key) as string[])[1]!)

/** Finds unsent comments on pull requests among the drafts of all panes. */
export function listUnsentComments(drafts: readonly Draft[]): Record<string, string> {
  return Object.fromEntries(
    drafts.flatMap(({ path: [kind, about, ...field], value }) => {
      if (kind === 'pull-request-conversation' && field.join() === 'body')
        return [[about as string, value as string]]
      if (kind !== 'pull-request' || field[1] !== 'review-input') return []
      const [projectId, pullId] = [about as string, field[0] as PullRequestId]
      if (field[2] === 'replies')
        return (value as [ForgeItemId, string][]).map(([thread, text]) => [
          diffCommentKey(projectId, pullId, thread),
          text,
        ])
      if (field[2] !== 'composer') return []
      const { anchor, body } = value as LineDraft
      return anchor ? [[diffCommentKey(projectId, pullId, anchor.path, anchor.side, anchor.line), body]] : []
    }),
  )
}
