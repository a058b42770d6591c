import type { ComposerDraft } from '@shared/ai/session-records.ts'
import { changeOf } from '../../app/texts/text-change.ts'
import { joinDrafts } from './prompt-document.ts'

type Draft = Pick<ComposerDraft, 'document' | 'text'>

export function mergeDraftTexts(before: string, own: string, other: string): string {
  if (own === other) return own
  const [mine, theirs] = [changeOf(before, own), changeOf(before, other)]
  // If both drafts insert text at the same place, the text of `own` comes first.
  const [first, second] = theirs.to <= mine.from && theirs.from < mine.to ? [theirs, mine] : [mine, theirs]
  const between = before.slice(first.to, Math.max(first.to, second.from))
  const start = Math.min(first.from, second.from)
  const end = Math.max(first.to, second.to)
  return before.slice(0, start) + first.text + between + second.text + before.slice(end)
}

/** Whether a draft is plain text. Only such drafts are merged, because merging would lose mentions and other nodes. */
const isPlain = ({ document }: Draft) =>
  !/"type":"(?!(?:doc|paragraph|text|hardBreak)")/.test(JSON.stringify(document ?? null))

/** Merges a draft with one that was edited elsewhere meanwhile. Drafts that can't be merged are joined one below the other. */
export function mergeDrafts(before: string, own: Draft, other: Draft): Draft {
  const goesOn = own.text.startsWith(other.text.trimEnd())
  if (!before.trim() || goesOn || !isPlain(own) || !isPlain(other)) return joinDrafts(other, own)
  return { text: mergeDraftTexts(before, own.text, other.text), document: null }
}
