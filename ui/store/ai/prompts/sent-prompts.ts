import type { AiAttachment, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import type { AiSession, AiSessionView, AiTurn, QueuedPrompt } from '@shared/ai/session-records.ts'
import {
  plainTextDocument,
  type PromptNode,
  type PromptParts,
  serializePromptDoc,
} from '@/model/ai/prompt/prompt-document.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { queuedAttachments, queuedPromptDocument } from '@/model/ai/prompt/queued-document.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { dropFormerHistories, dropSentContexts, loadSentContexts, storeSentContexts } from '../ai-storage.ts'
import type { PromptSendOptions } from './prompt-sender.ts'

export interface SentPrompt {
  document: PromptNode
  attachments: readonly AiAttachment[]
  queueId?: string
}
/** How many sent prompts stay in memory. Their attachments may be large. */
const MAX_KEPT = 20
const kept = new Map<string, SentPrompt>()

/** Keeps a sent prompt for ArrowUp, because its thread may not contain it yet, or it was sent to another thread. */
export function keepSentPrompt(text: string, sent: SentPrompt): void {
  kept.delete(text)
  kept.set(text, sent)
  if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!)
}

/** Returns the latest prompt with this text that was kept. Reloading the page forgets them. */
export const findKeptPrompt = (text: string): SentPrompt | undefined => kept.get(text)

const contextIdsIn = (segments: readonly PromptDisplaySegment[] = []): string[] =>
  segments.flatMap(one => (one.kind === 'paneContext' ? one.contextId : []))

/** Stores the texts that pills in the prompt stand for, such as selected output. The backend's threads don't store them. */
export function keepSentContexts({
  contexts = [],
  displaySegments,
}: Pick<PromptSendOptions, 'contexts' | 'displaySegments'>): void {
  const shown = contextIdsIn(displaySegments)
  storeSentContexts(contexts.filter(({ id }) => shown.includes(id)))
}
/** Deletes these texts for a thread that is deleted forever. A terminal's output may contain a password. */
export const forgetSentContexts = ({
  queuedPrompts,
  turns,
}: Pick<AiSessionView, 'queuedPrompts' | 'turns'>): void =>
  dropSentContexts([...turns, ...queuedPrompts].flatMap(prompt => contextIdsIn(prompt.displaySegments)))

/** Returns a message as it is copied: its text, followed by the texts that its pills stand for. */
export function readWholeMessage({ copyText = '', displaySegments }: UiMessage['metadata']): string {
  const shown = contextIdsIn(displaySegments)
  const contexts = shown.length ? loadSentContexts().filter(({ id }) => shown.includes(id)) : []
  return [copyText, ...contexts.map(({ label, text }) => `${label}:\n${text}`)].join('\n\n')
}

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
  queueId: prompt.id,
  text: prompt.modelText ?? prompt.text,
})

/** If a pill is left out, a double space may remain. That must not matter when texts are compared. */
const normalize = (text: string): string => text.replace(/\s+/g, ' ').trim()

const contentOf = ({ attachments, document }: SentPrompt) =>
  JSON.stringify([document, attachments.map(file => ({ ...file, id: '', previewUrl: null }))])

/**
 * Lists prompts for ArrowUp and ArrowDown in a composer. `history` has only texts, without repetitions. They are matched with the
 * thread's turns and queue, so that each prompt is recalled with its own contexts and files.
 */
export function listSentPrompts(
  history: readonly string[],
  thread: { turns: readonly AiTurn[]; queuedPrompts: readonly QueuedPrompt[] } | undefined,
): SentPrompt[] {
  const contexts = loadSentContexts()
  const said = [
    ...(thread?.turns.flatMap(turn => (turn.role === 'user' ? readSentTurn(turn, contexts) : [])) ?? []),
    ...(thread?.queuedPrompts.map(readWaiting) ?? []),
  ]
  const inRows = new Map<string, SentPrompt[][]>()
  let before = ''
  for (const prompt of said) {
    const words = normalize(prompt.text)
    const rows = inRows.get(words) ?? []
    inRows.set(words, rows)
    if (words !== before || !rows.length) rows.push([])
    const row = rows.at(-1)!
    const isSame = row.length > 0 && contentOf(row.at(-1)!) === contentOf(prompt)
    row.splice(isSame ? -1 : row.length, 1, prompt)
    before = words
  }
  const newestFirst = history.toReversed().flatMap(text => {
    const row = inRows.get(normalize(text))?.pop()?.toReversed()
    return row ?? findKeptPrompt(text) ?? { document: plainTextDocument(text), attachments: [] }
  })
  return newestFirst.reverse()
}

/** Adds a prompt that was just sent to those that the composer recalls. */
export const pushPrompt = (history: readonly string[], text: string): string[] =>
  !text || normalize(history.at(-1) ?? '') === normalize(text) ? [...history] : [...history, text]

/** Loads the prompts that were sent in a project. Those of others may be about another client's work. */
export async function loadPromptHistory({
  cwd,
  projectRootPath,
}: Pick<AiSession, 'cwd' | 'projectRootPath'>): Promise<string[]> {
  dropFormerHistories()
  const turns = await invokeBackend('list_sent_ai_prompts', { root: projectRootPath ?? cwd })
  return turns.map(turn => readSentTurn(turn).text).reduce<string[]>(pushPrompt, [])
}
