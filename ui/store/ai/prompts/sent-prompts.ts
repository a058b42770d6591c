import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { AiTurn, QueuedPrompt } from '@shared/ai/session-records.ts'
import {
  plainTextDocument,
  type PromptNode,
  type PromptParts,
  serializePromptDoc,
} from '@/model/ai/prompt/prompt-document.ts'
import { queuedAttachments, queuedPromptDocument } from '@/model/ai/prompt/queued-document.ts'
import { loadSentContexts, storeSentContexts } from '../ai-storage.ts'
import type { PromptSendOptions } from './prompt-sender.ts'

/** A prompt as it was written, with its pills, mentions and files. */
export interface SentPrompt {
  document: PromptNode
  attachments: readonly AiAttachment[]
}
/** Files may be large. */
const MAX_KEPT = 20
const kept = new Map<string, SentPrompt>()

/** For a prompt that its thread doesn't have yet, or that another thread has. */
export function keepSentPrompt(text: string, sent: SentPrompt): void {
  kept.delete(text)
  kept.set(text, sent)
  if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!)
}

/** What went along with the last prompt of this text, as long as the page lives. */
export const findKeptPrompt = (text: string): SentPrompt | undefined => kept.get(text)

/** Of all that the agent gets, a thread doesn't keep what the pills stand for. */
export function keepSentContexts({
  contexts = [],
  displaySegments = [],
}: Pick<PromptSendOptions, 'contexts' | 'displaySegments'>): void {
  const shown = displaySegments.flatMap(one => (one.kind === 'paneContext' ? one.contextId : []))
  storeSentContexts(contexts.filter(({ id }) => shown.includes(id)))
}

/** What the person said with a turn, with all that went along. */
export function readSentTurn(
  { displaySegments, items }: AiTurn,
  contexts = loadSentContexts(),
): SentPrompt & { text: string; parts: PromptParts | null } {
  const shown = items.flatMap(item => (item.kind === 'text' ? item.segment.text : [])).join('')
  const isThere = (wanted: string) => contexts.some(({ id }) => id === wanted)
  const document = queuedPromptDocument({
    text: shown,
    contexts,
    displaySegments: displaySegments?.filter(
      segment => segment.kind !== 'paneContext' || isThere(segment.contextId),
    ),
  })
  const parts = serializePromptDoc(document, () => null)
  return {
    document,
    parts,
    attachments: items.flatMap(item => (item.kind === 'attachment' ? item.attachment : [])),
    text: parts?.instructionText || shown,
  }
}

const readWaiting = (prompt: QueuedPrompt): SentPrompt & { text: string } => ({
  document: queuedPromptDocument(prompt),
  attachments: queuedAttachments(prompt),
  text: prompt.modelText ?? prompt.text,
})

/** What is left out of a text may leave its blank there. */
const normalize = (text: string) => text.replace(/\s+/g, ' ').trim()

/**
 * The history of a thread has only the text of its prompts: who calls one back wants what went along with it, too. The same
 * words may have been said of several things.
 */
export function findSentPrompt(
  history: readonly string[],
  index: number,
  thread: { turns: readonly AiTurn[]; queuedPrompts: readonly QueuedPrompt[] } | undefined,
): SentPrompt {
  const text = history[index]!
  const wanted = normalize(text)
  const contexts = loadSentContexts()
  const said = [
    ...(thread?.turns.flatMap(turn => (turn.role === 'user' ? readSentTurn(turn, contexts) : [])) ?? []),
    ...(thread?.queuedPrompts.map(readWaiting) ?? []),
  ]
  const isSame = (one?: { text: string }) => !!one && normalize(one.text) === wanted
  // The history has only once what was said twice in a row.
  const same = said.filter((one, at) => isSame(one) && !isSame(said[at + 1]))
  const since = history.slice(index + 1).filter(other => normalize(other) === wanted).length
  return same.at(-1 - since) ?? findKeptPrompt(text) ?? { document: plainTextDocument(text), attachments: [] }
}
