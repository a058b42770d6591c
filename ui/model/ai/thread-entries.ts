import { type AiSessionHistoryEntry, threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { AiAreaState } from './state.ts'

const MAX_TITLE = 80

/** What a thread is called: by its generated title, else by its task, else by its first prompt. */
export function threadDisplayTitle(
  entry: Pick<AiSessionHistoryEntry, 'id' | 'label' | 'generatedTitle' | 'firstPrompt' | 'link'>,
): string {
  const [title, label, prompt] = [entry.generatedTitle, entry.label, entry.firstPrompt].map(
    text => text?.trim() ?? '',
  ) as [string, string, string]
  if (title) return title
  if (entry.link?.kind === 'task' && label) return label
  const short = prompt.length > MAX_TITLE ? `${prompt.slice(0, MAX_TITLE).trimEnd()}…` : prompt
  return short || label || entry.id
}

type Threads = Pick<AiAreaState, 'aiThreadSummaries' | 'aiSessionHistory'>
/** A thread as lists know it; the newest news first. */
export function resolveAiThreadEntry(state: Threads, threadId: string): AiSessionHistoryEntry | null {
  const summary = state.aiThreadSummaries[threadId]
  if (summary) return threadSummaryToHistoryEntry(summary)
  return state.aiSessionHistory.find(({ id }) => id === threadId) ?? null
}
