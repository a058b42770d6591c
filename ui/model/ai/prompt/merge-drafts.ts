import type { ComposerDraft } from '@shared/ai/session-records.ts'
import { joinDrafts } from './prompt-document.ts'

type Draft = Pick<ComposerDraft, 'document' | 'text'>

/** What became of a text, as one piece of it that was replaced. */
function changeOf(before: string, after: string): { from: number; to: number; text: string } {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before[from] === after[from]) from++
  let same = 0
  while (same < shorter - from && before.at(-1 - same) === after.at(-1 - same)) same++
  return { from, to: before.length - same, text: after.slice(from, after.length - same) }
}

/** What two have made of the same text at the same time, with the letters of both. */
export function mergeTexts(before: string, own: string, other: string): string {
  if (own === other) return own
  const [mine, theirs] = [changeOf(before, own), changeOf(before, other)]
  // At the same place each goes on with their own word.
  const [first, second] = theirs.to <= mine.from && theirs.from < mine.to ? [theirs, mine] : [mine, theirs]
  const between = before.slice(first.to, Math.max(first.to, second.from))
  const start = Math.min(first.from, second.from)
  const end = Math.max(first.to, second.to)
  return before.slice(0, start) + first.text + between + second.text + before.slice(end)
}

/** Mentions and the like have no letters to be merged by. */
const isPlain = ({ document }: Draft) =>
  !/"type":"(?!(?:doc|paragraph|text|hardBreak)")/.test(JSON.stringify(document ?? null))

/** A draft that somebody has changed elsewhere meanwhile. What was begun apart stands one below the other. */
export function mergeDrafts(before: string, own: Draft, other: Draft): Draft {
  const goesOn = own.text.startsWith(other.text.trimEnd())
  if (!before.trim() || goesOn || !isPlain(own) || !isPlain(other)) return joinDrafts(other, own)
  return { text: mergeTexts(before, own.text, other.text), document: null }
}
