import { isPlainRecord } from '@shared/value-coercers.ts'
import { formatMentionText } from '../ai/prompt/mention-text.ts'
import { mentionTargetOf, type PromptNode } from '../ai/prompt/prompt-document.ts'
import { normalizeStoredContextAttrs } from './app-ai-contexts.ts'

/** A prompt that can be edited again: its text, and a document that keeps the context chips. */
export interface PromptHistoryEntry {
  text: string
  doc: PromptNode
}
export const MAX_PROMPT_HISTORY = 100

const textDocument = (text: string): PromptNode => ({
  type: 'doc',
  content: text ? [{ type: 'paragraph', content: [{ type: 'text', text }] }] : [],
})
function historyEntryFromText(given: string): PromptHistoryEntry {
  const text = given.trim()
  return { text, doc: textDocument(text) }
}

function normalizeInline(node: PromptNode): PromptNode[] {
  if (node.type === 'text' && typeof node.text === 'string') return [{ type: 'text', text: node.text }]
  const target = node.type === 'mention' ? mentionTargetOf(node) : null
  // Mentions become text. @orvo is dropped, because it only addresses the assistant.
  if (target && target !== 'orvo') {
    const label = node.attrs?.label
    return [{ type: 'text', text: formatMentionText(target, typeof label === 'string' ? label : '') }]
  }
  const attrs = node.type === 'appAiContext' ? normalizeStoredContextAttrs(node.attrs) : null
  return attrs ? [{ type: 'appAiContext', attrs: { ...attrs } }] : []
}
/** Reads the document of a stored prompt; null if nothing in it is usable. */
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

function normalizePromptHistoryEntry(given: unknown): PromptHistoryEntry | null {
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
/** Adds a prompt to the history. Returns the same list if the prompt is blank or repeats the last entry. */
export function appendPromptHistory(
  list: readonly PromptHistoryEntry[],
  given: PromptHistoryEntry,
): readonly PromptHistoryEntry[] {
  const entry = normalizePromptHistoryEntry(given)
  if (!entry || JSON.stringify(entry) === JSON.stringify(list.at(-1))) return list
  return [...list, entry].slice(-MAX_PROMPT_HISTORY)
}
