import type { AiSessionHistoryEntry } from '@shared/ai/thread-summary.ts'
import { threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { AppState } from '@/model/app/app-state.ts'

/** What is needed to open a thread; null when it was deleted. */
export function findThreadEntry(
  { aiSessionHistory, aiThreadSummaries }: Pick<AppState, 'aiSessionHistory' | 'aiThreadSummaries'>,
  threadId: string,
): AiSessionHistoryEntry | null {
  const summary = aiThreadSummaries[threadId]
  return summary
    ? threadSummaryToHistoryEntry(summary)
    : (aiSessionHistory.find(({ id }) => id === threadId) ?? null)
}
