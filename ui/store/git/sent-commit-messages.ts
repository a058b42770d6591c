import { shallowReactive } from 'vue'
import type { GitAreaState } from '@/model/git/state.ts'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'

/** What is to be committed, by the place of its draft. It stays in that until git has taken it, but nobody writes there any more. */
export const sentCommitMessages = shallowReactive(new Map<string, readonly string[]>())

/** What of a draft is under way, and the next message. */
export function readCommitMessage(
  { commitMessageDrafts }: Pick<GitAreaState['git'], 'commitMessageDrafts'>,
  at: string,
): { sent: readonly string[]; next: string } {
  const draft = commitMessageDrafts[at] ?? ''
  const sent = sentCommitMessages.get(at) ?? []
  let next = draft
  for (const text of sent) {
    // Another one was written in its place elsewhere.
    if (!next.startsWith(text)) return { sent: [], next: draft }
    next = withoutSent(next, text)
  }
  return { sent, next }
}
