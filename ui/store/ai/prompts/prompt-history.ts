import type { AiSession } from '@shared/ai/session-records.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { dropFormerHistories } from '../ai-storage.ts'
import { normalize, readSentTurn } from './sent-prompts.ts'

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
