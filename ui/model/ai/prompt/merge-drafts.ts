import type { ComposerDraft } from '@shared/ai/session-records.ts'
import { joinDrafts } from './prompt-document.ts'

type Draft = Pick<ComposerDraft, 'document' | 'text'>

/** The changed range of `before` and the text that replaces it. */
function changeOf(before: string, after: string): { from: number; to: number; text: string } {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before[from] === after[from]) from++
  let same = 0
  while (same < shorter - from && before.at(-1 - same) === after.at(-1 - same)) same++
  return { from, to: before.length - same, text: after.slice(from, after.length - same) }
}

export function mergeTexts(before: string, own: string, other: string): string {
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
  return { text: mergeTexts(before, own.text, other.text), document: null }
}
