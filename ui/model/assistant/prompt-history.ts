import { isPlainRecord } from '@shared/value-coercers.ts'
import { formatMentionText } from '../ai/prompt/mention-text.ts'
import { mentionTargetOf, type PromptNode } from '../ai/prompt/prompt-document.ts'
import { normalizeStoredContextAttrs } from './app-ai-contexts.ts'

/** A prompt as it can be written again: text, with the chips of what it was about. */
export interface PromptHistoryEntry {
  text: string
  doc: PromptNode
}
export const MAX_PROMPT_HISTORY = 100

const textDocument = (text: string): PromptNode => ({
  type: 'doc',
  content: text ? [{ type: 'paragraph', content: [{ type: 'text', text }] }] : [],
})
export function historyEntryFromText(given: string): PromptHistoryEntry {
  const text = given.trim()
  return { text, doc: textDocument(text) }
}

function normalizeInline(node: PromptNode): PromptNode[] {
  if (node.type === 'text' && typeof node.text === 'string') return [{ type: 'text', text: node.text }]
  const target = node.type === 'mention' ? mentionTargetOf(node) : null
  // A name is a part of the sentence; whom it is said to isn't.
  if (target && target !== 'orvo') {
    const label = node.attrs?.label
    return [{ type: 'text', text: formatMentionText(target, typeof label === 'string' ? label : '') }]
  }
  const attrs = node.type === 'appAiContext' ? normalizeStoredContextAttrs(node.attrs) : null
  return attrs ? [{ type: 'appAiContext', attrs: { ...attrs } }] : []
}
/** Null when nothing of it is left. */
function normalizeDocument(given: unknown): PromptNode | null {
  if (!isPlainRecord(given) || given.type !== 'doc' || !Array.isArray(given.content)) return null
  const content = (given.content as PromptNode[]).flatMap((node): PromptNode[] => {
    if (node?.type !== 'paragraph' && node?.type !== 'heading') return []
    const inline = (node.content ?? []).flatMap(normalizeInline)
    return inline.length ? [{ type: 'paragraph', content: inline }] : []
  })
  return content.length ? { type: 'doc', content } : null
}
export function historyEntryFromDoc(given: string, document: unknown): PromptHistoryEntry {
  const text = given.trim()
  return { text, doc: normalizeDocument(document) ?? textDocument(text) }
}

export function normalizePromptHistoryEntry(given: unknown): PromptHistoryEntry | null {
  const entry =
    typeof given === 'string'
      ? historyEntryFromText(given)
      : isPlainRecord(given) && typeof given.text === 'string'
        ? historyEntryFromDoc(given.text, given.doc)
        : null
  return entry?.text ? entry : null
}
export function normalizePromptHistory(given: unknown): PromptHistoryEntry[] {
  const entries = Array.isArray(given) ? given : []
  return entries.flatMap(entry => normalizePromptHistoryEntry(entry) ?? []).slice(-MAX_PROMPT_HISTORY)
}
/** The same list when the prompt is blank, or was the last one already. */
export function appendPromptHistory(
  list: readonly PromptHistoryEntry[],
  given: PromptHistoryEntry,
): readonly PromptHistoryEntry[] {
  const entry = normalizePromptHistoryEntry(given)
  if (!entry || JSON.stringify(entry) === JSON.stringify(list.at(-1))) return list
  return [...list, entry].slice(-MAX_PROMPT_HISTORY)
}
