import type { AiSessionStatus } from '@shared/ai/session-records.ts'
import type { AiThreadActivity } from '@shared/ai/thread-summary.ts'
import type { DisplayStatus } from '@shared/contract/terminals.ts'

/** Returns a session's status as one of those that scripts have. A thread that needs input counts as running, not as finished. */
export function aiSessionDisplayStatus(session: {
  activity: AiThreadActivity | null
  status: AiSessionStatus
}): DisplayStatus {
  const { activity, status } = session
  if (activity === 'streaming' || activity === 'needsAttention' || activity === 'planReady') return 'running'
  if (status === 'authenticating') return 'running'
  if (activity === 'error' || status === 'error') return 'failed'
  return status === 'ready' || activity === 'completion' ? 'succeeded' : 'idle'
}
