import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { PromptNode } from '@/model/ai/prompt/prompt-document.ts'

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
}
export const findSentPrompt = (text: string): SentPrompt | undefined => kept.get(text)
