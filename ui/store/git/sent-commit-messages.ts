import { shallowReactive } from 'vue'
import type { GitAreaState } from '@/model/git/state.ts'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'

/**
 * Messages of commits that are being made, by the key of their draft. The stored draft contains a message until git has taken it,
 * but the field no longer shows it.
 */
export const sentCommitMessages = shallowReactive(new Map<string, readonly string[]>())

/** Splits a stored draft into the messages that are being committed and the next message. */
export function readCommitMessage(
  { commitMessageDrafts }: Pick<GitAreaState['git'], 'commitMessageDrafts'>,
  at: string,
): { sent: readonly string[]; next: string } {
  const draft = commitMessageDrafts[at] ?? ''
  const sent = sentCommitMessages.get(at) ?? []
  let next = draft
  for (const text of sent) {
    // If the draft no longer begins with these messages, it was replaced in another window.
    if (!next.startsWith(text)) return { sent: [], next: draft }
    next = withoutSent(next, text)
  }
  return { sent, next }
}
