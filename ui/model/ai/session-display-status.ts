import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { DisplayStatus } from '@shared/contract/terminals.ts'

/** A thread beside scripts: what waits for the person is not over yet, and one at rest says nothing. */
export function aiSessionDisplayStatus({
  activity,
  status,
}: Pick<AiThreadSummary, 'activity' | 'status'>): DisplayStatus {
  if (activity === 'streaming' || activity === 'needsAttention' || activity === 'planReady') return 'running'
  if (status === 'authenticating') return 'running'
  if (activity === 'error' || status === 'error') return 'failed'
  return activity === 'completion' ? 'succeeded' : 'idle'
}
