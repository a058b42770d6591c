/*
 * Turns a queued prompt back into a document and attachments that the composer can edit. Labels of
 * mentions are first recovered from the prompt's text, then the display segments become nodes in
 * their original order. Segments of the application's own contexts come back as plain text with
 * their label.
 */
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { formatMentionText } from './mention-text.ts'
import { plainTextDocument, type PromptNode } from './prompt-document.ts'

/**
 * The index makes ids unique within a prompt: prompt `q` gives `q:0` and `q:1`. The new id and the
 * null preview come after the spread, so they replace stored values.
 */
export const queuedAttachments = ({ attachments, id }: QueuedPrompt): AiAttachment[] =>
  attachments.map((file, index) => ({ ...file, id: `${id}:${index}`, previewUrl: null }))

type Entry = Pick<QueuedPrompt, 'text' | 'displaySegments' | 'contexts'>

/**
 * Labels of mentioned agents and threads by segment index. Segments store only ids, so labels are cut from the text between known
 * segments. Two mentions in a row can't be separated and are left out.
 */
function mentionLabels({ displaySegments = [], text }: Entry): Map<number, string> {
  const labels = new Map<number, string>()
  let at = 0
  // Segment indexes of the mentions met since the last text segment that was found.
  let pending: number[] = []
  function settle(end: number): void {
    const label = text.slice(at, end).trim()
    if (pending.length === 1 && label) labels.set(pending[0]!, label)
    pending = []
  }
  displaySegments.forEach((segment, index) => {
    if (segment.kind === 'mention') {
      const { target } = segment
      if (typeof target === 'object' && !('file' in target)) pending.push(index)
    } else if (segment.kind === 'text') {
      const found = text.indexOf(segment.text, at)
      // A segment that isn't found leaves `at` and the waiting mentions untouched, so the next
      // match settles them.
      if (found < 0) return
      settle(found)
      at = found + segment.text.length
    }
  })
  settle(text.length)
  return labels
}

export function queuedPromptDocument(entry: Entry): PromptNode {
  const { contexts = [], displaySegments, text } = entry
  if (!displaySegments) return plainTextDocument(text)
  const labels = mentionLabels(entry)
  const paragraphs: PromptNode[][] = [[]]
  const add = (node: PromptNode) => paragraphs.at(-1)!.push(node)
  const addText = (value: string) =>
    value.split(/\r?\n/).forEach((line, index) => {
      // Only the lines after the first start a paragraph. The first one stays next to a mention or
      // context that precedes it.
      if (index) paragraphs.push([])
      if (line) add({ type: 'text', text: line })
    })
  displaySegments.forEach((segment, index) => {
    if (segment.kind === 'text') addText(segment.text)
    else if (segment.kind === 'mention') {
      const { target } = segment
      const shown = labels.get(index) ?? formatMentionText(target, '')
      add({ type: 'mention', attrs: { target, label: shown.replace(/^@/, '') } })
    } else if (segment.kind === 'paneContext') {
      const { contextId, contextKind, detail, label } = segment
      // The snapshot lets `serializePromptDoc` still send the context when its resolver no longer
      // knows the id.
      const snapshot = contexts.find(({ id }) => id === contextId) ?? null
      add({ type: 'aiPaneContext', attrs: { contextId, contextKind, label, detail: detail ?? '', snapshot } })
    } else addText(segment.label)
  })
  return { type: 'doc', content: paragraphs.map(content => ({ type: 'paragraph', content })) }
}
