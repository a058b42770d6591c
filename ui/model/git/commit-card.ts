/*
 * Describes the data of a commit card and derives the commit's body: the message without its
 * leading subject, taken from `messageTooltip` first, or empty text.
 */
import type { GitLogCommit, GitRefBadge } from '@shared/contract/git.ts'

export interface CommitCard {
  commit: Pick<GitLogCommit, 'sha' | 'subject' | 'author' | 'committedAt'> &
    Partial<Pick<GitLogCommit, 'message' | 'messageTooltip' | 'parents'>>
  badges?: readonly GitRefBadge[]
}

export function commitBody({ subject, message, messageTooltip }: CommitCard['commit']): string {
  const text = messageTooltip || message || ''
  return (text.startsWith(subject) ? text.slice(subject.length) : text).trim()
}
