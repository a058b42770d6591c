import type { AiSessionStatus } from '@shared/ai/session-records.ts'
import type { AiThreadActivity } from '@shared/ai/thread-summary.ts'
import type { DisplayStatus } from '@shared/contract/terminals.ts'

/** A session's status in the terms of scripts. A thread that needs input counts as running, because it isn't finished. */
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
