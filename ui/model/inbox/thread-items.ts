/*
 * Creates up to two inbox items for an AI thread: one for its pending requests or finished turn,
 * and one for a notification from its agent. Threads that aren't eligible for attention are ruled
 * out first, so their project is never looked up. Each item's occurrence is derived from what
 * caused it, so that a new cause makes the item count as new.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { aiInboxKey, aiThreadSessionKey, notifyKey } from '../ai/threads/session-keys.ts'
import { isAttentionEligibleThread } from '../explorer/attention-badges.ts'
import type { UndatedInboxItem } from './inbox-item.ts'
import { INBOX_KINDS, inboxKindOfThread } from './item-kinds.ts'

/** Finds the thread's project. It is only called for threads with an item, which are few. */
type FindProject = () => string | null

/** `localeCompare` would make the order depend on the person's language. */
const byCodeUnits = (a: string, b: string) => (a < b ? -1 : Number(a > b))

/** The item for a thread's pending requests or its finished turn. */
function buildThreadItem(thread: AiThreadSummary, findProject: FindProject): UndatedInboxItem | null {
  const kind = inboxKindOfThread(thread)
  if (!kind) return null
  const { lastTurnCompletedAtMs, lastTurnId, pending, threadId, title } = thread
  const { bucket, caption } = INBOX_KINDS[kind]
  const item = {
    key: aiInboxKey(threadId),
    kind,
    bucket,
    projectId: findProject(),
    title,
    subtitle: caption as string,
    source: { kind: 'ai', sessionKey: aiThreadSessionKey(threadId), threadId } as const,
  }
  // The occurrence is the turn's id, else its completion time, else the thread id. The later
  // spread wins, so a session error replaces 'Stopped early'. A stopped turn gets no time here.
  if (kind === 'aiCompletion')
    return {
      ...item,
      occurrence: lastTurnId || String(lastTurnCompletedAtMs ?? threadId),
      ...(thread.lastTurnStopped && { subtitle: 'Stopped early' }),
      ...(thread.status === 'error' && { subtitle: 'Session error' }),
      ...(lastTurnCompletedAtMs !== null && !thread.lastTurnStopped && { atMs: lastTurnCompletedAtMs }),
    }
  const step = pending.find(input => input.kind === 'nextStep')
  // Applies only if the next step decided the kind. Beside a question, the step is just another
  // key in the list below. A creation time of 0 is treated as unknown and left out.
  if (kind === 'aiNextStep' && step)
    return {
      ...item,
      occurrence: step.requestId,
      subtitle: step.preview || caption,
      ...(step.createdAtMs && { atMs: step.createdAtMs }),
    }
  // Sorting makes the occurrence independent of the order of the requests, while an added or
  // settled request changes it. Agent calls are left out so that they can't make an item look new.
  // `hasRequest` in resolutions.ts parses this text again, so both have to agree on its form.
  const keys = pending.filter(input => input.kind !== 'agentCall').map(({ key }) => key)
  return { ...item, occurrence: JSON.stringify(keys.toSorted(byCodeUnits)) }
}

function buildAgentNotificationItem(
  { agentNotification, threadId, title }: AiThreadSummary,
  findProject: FindProject,
): UndatedInboxItem | null {
  if (!agentNotification) return null
  // High urgency moves the notification to 'needsYou', so here the bucket doesn't come from the
  // table of kinds.
  return {
    key: notifyKey(threadId),
    occurrence: agentNotification.id,
    kind: 'aiNotification',
    bucket: agentNotification.urgency === 'high' ? 'needsYou' : 'update',
    projectId: findProject(),
    title,
    subtitle: agentNotification.title,
    source: { kind: 'ai', sessionKey: aiThreadSessionKey(threadId), threadId },
    atMs: agentNotification.createdAtMs,
  }
}

/**
 * Answers whether `buildThreadInboxItems` would return anything, without building items or finding
 * the project. The conditions of both have to change together.
 */
export const hasInboxItems = (thread: AiThreadSummary): boolean =>
  isAttentionEligibleThread(thread) && !!(thread.agentNotification || inboxKindOfThread(thread))

export function buildThreadInboxItems(thread: AiThreadSummary, findProject: FindProject): UndatedInboxItem[] {
  if (!isAttentionEligibleThread(thread)) return []
  const items = [buildThreadItem(thread, findProject), buildAgentNotificationItem(thread, findProject)]
  return items.filter(item => item !== null)
}
