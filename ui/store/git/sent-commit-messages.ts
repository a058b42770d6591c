import { shallowReactive } from 'vue'
import type { GitAreaState } from '@/model/git/state.ts'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'

/**
 * Messages of running commits, by the key of their draft. They stay in the draft until git has taken them, but the field no
 * longer shows them.
 */
export const sentCommitMessages = shallowReactive(new Map<string, readonly string[]>())

/** Splits a draft into messages being committed and the next one. */
export function readCommitMessage(
  { commitMessageDrafts }: Pick<GitAreaState['git'], 'commitMessageDrafts'>,
  at: string,
): { sent: readonly string[]; next: string } {
  const draft = commitMessageDrafts[at] ?? ''
  const sent = sentCommitMessages.get(at) ?? []
  let next = draft
  for (const text of sent) {
    // The draft was replaced in another window.
    if (!next.startsWith(text)) return { sent: [], next: draft }
    next = withoutSent(next, text)
  }
  return { sent, next }
}
