/*
 * Cuts a prompt's text into segments in three passes: file mentions first, then task references,
 * then links. Each pass gets only the pieces that are still text after the one before, so a path
 * that was found as a mention isn't searched for tasks or links.
 */
import type { TerminalLink } from '@shared/contract/terminals.ts'
import { segmentLinkedText } from '../../terminals/linked-text.ts'
import { splitTaskReferences } from './task-references.ts'

type MentionSegment = { kind: 'text'; value: string } | { kind: 'mention'; path: string }
export type PromptTextSegment<Task> =
  | MentionSegment
  | { kind: 'task'; text: string; task: Task }
  | { kind: 'link'; text: string; link: TerminalLink }

/**
 * The drive prefix is separate because the characters of a path don't include a colon.
 */
const MENTION = /(?<=^|\s)@((?:[a-z]:[\\/])?[\w./@\\+-]+)/gi
const PUNCTUATION = /[.,;:!?)\]}"']+$/

export function splitFileMentions(text: string): MentionSegment[] {
  const segments: MentionSegment[] = []
  let done = 0
  for (const { 0: mention, 1: name, index } of text.matchAll(MENTION)) {
    const path = name!.replace(PUNCTUATION, '')
    if (!path) continue
    if (index > done) segments.push({ kind: 'text', value: text.slice(done, index) })
    segments.push({ kind: 'mention', path })
    done = index + mention.length - (name!.length - path.length)
  }
  if (done < text.length || !segments.length) segments.push({ kind: 'text', value: text.slice(done) })
  return segments
}
export function mentionBaseName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
}

export function segmentPromptText<Task>(
  text: string,
  roots: readonly string[],
  resolveTask?: ((number: number) => Task | null) | null,
): PromptTextSegment<Task>[] {
  const segments = splitFileMentions(text).flatMap((piece): PromptTextSegment<Task>[] => {
    if (piece.kind === 'mention') return [piece]
    const parts = resolveTask ? splitTaskReferences(piece.value, resolveTask) : [piece]
    return parts.flatMap((part): PromptTextSegment<Task>[] =>
      part.kind === 'text' ? segmentLinkedText(part.value, roots[0] ?? null) : [part],
    )
  })
  // Empty text pieces are dropped, but the result keeps at least one segment, even for an empty
  // prompt.
  const full = segments.filter(segment => segment.kind !== 'text' || segment.value)
  return full.length ? full : [{ kind: 'text', value: text }]
}
