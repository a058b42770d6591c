import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { AiTurn } from '@shared/ai/session-records.ts'
import { plainTextDocument, type PromptNode, serializePromptDoc } from '@/model/ai/prompt/prompt-document.ts'
import { queuedPromptDocument } from '@/model/ai/prompt/queued-document.ts'
import { findSentDocument, storeSentDocument } from '../ai-storage.ts'

/** A prompt as it was written, with its pills, mentions and files. */
export interface SentPrompt {
  document: PromptNode
  attachments: readonly AiAttachment[]
}
/** Files may be large. */
const MAX_KEPT = 20
const kept = new Map<string, SentPrompt>()

/** The history of prompts has only their text: who calls one back wants what went along with it, too. */
export function keepSentPrompt(text: string, sent: SentPrompt): void {
  kept.delete(text)
  kept.set(text, sent)
  if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!)
  if (JSON.stringify(sent.document).includes('"aiPaneContext"')) storeSentDocument(text, sent.document)
}

/** What the thread has of it since a time before the page, or from another device. */
function readTurn({ displaySegments, items }: AiTurn): SentPrompt & { text: string } {
  const shown = items.flatMap(item => (item.kind === 'text' ? item.segment.text : [])).join('')
  const document = queuedPromptDocument({
    text: shown,
    displaySegments: displaySegments?.filter(({ kind }) => kind !== 'paneContext'),
  })
  return {
    document,
    attachments: items.flatMap(item => (item.kind === 'attachment' ? item.attachment : [])),
    text: serializePromptDoc(document, () => null)?.instructionText || shown,
  }
}
export function findSentPrompt(text: string, turns: readonly AiTurn[]): SentPrompt {
  const known = kept.get(text)
  if (known) return known
  const said = turns.filter(({ role }) => role === 'user').map(readTurn)
  const sent = said.findLast(one => one.text.trim() === text.trim())
  const document = findSentDocument(text) as PromptNode | undefined
  return {
    document: document ?? sent?.document ?? plainTextDocument(text),
    attachments: sent?.attachments ?? [],
  }
}
