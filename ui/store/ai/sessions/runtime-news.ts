/*
 * Decides which events of agents are worth a notification, and has the backend word it. An event
 * is first matched to a thread by its runtime key. If that succeeds, the decision is made here
 * from the kind of event and the state of the thread. Otherwise the event goes to the legacy
 * router, which applies it to the session and reports back through hooks that end in the same
 * notification function.
 */
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { hasPendingInput } from '@shared/ai/session-status.ts'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { aiInboxKey, aiThreadSessionKey, notifyKey } from '@/model/ai/threads/session-keys.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { NotificationDispatcher } from '../../inbox/notification-dispatcher.ts'
import type { NotificationOptions } from '../../inbox/system-notifications.ts'
import type { AiContext } from '../ai-context.ts'
import { threadForRuntimeKey } from './runtime-keys.ts'
import { createLegacySessionEventRouter } from './session-events.ts'

export interface RuntimeNews {
  /** Shows notifications about events of agents. The transcript isn't changed here: it is updated by the backend's views. */
  handleAiSessionEvent: (payload: { sessionKey: string; event: AiSessionEvent }) => void
}

/**
 * Requests carry their `requestId` and agent notifications their own id, which tells several of
 * one thread apart. The end of a turn has no id, so `done` and `error` of a thread share one
 * target.
 */
function optionsOf(threadId: string, event: AiSessionEvent): NotificationOptions {
  switch (event.kind) {
    case 'agent-notification':
      return {
        inboxKind: 'aiNotification',
        target: { inboxKey: notifyKey(threadId), occurrence: event.notification.id },
      }
    case 'permission-request':
      return {
        inboxKind: 'aiPermission',
        target: { inboxKey: aiInboxKey(threadId), requestId: event.requestId },
      }
    case 'question-request':
      return {
        inboxKind: 'aiQuestion',
        target: { inboxKey: aiInboxKey(threadId), requestId: event.requestId },
      }
    case 'done':
    case 'error':
      return { inboxKind: 'aiCompletion', target: { inboxKey: aiInboxKey(threadId) } }
    default:
      return {}
  }
}

export function createRuntimeNews(
  { state, ai, dropSnooze }: AiContext,
  notifications: NotificationDispatcher,
): RuntimeNews {
  async function notifyRuntimeEvent(
    sessionKey: string,
    threadId: string,
    event: AiSessionEvent,
  ): Promise<void> {
    // Asked first, so that the backend isn't called for a notification that wouldn't be shown.
    if (!notifications.shouldNotify()) return
    try {
      const told = await invokeBackend('resolve_ai_runtime_notification', { sessionKey, event })
      if (!told) return
      // The reply's urgency counts for an agent's own notification alone. For other kinds it stays
      // undefined, and the spread below then adds no field.
      const urgency = event.kind === 'agent-notification' ? told.urgency : undefined
      await notifications.sendNotification(told.title, told.body, {
        ...optionsOf(threadId, event),
        ...(urgency && { urgency: urgency as NotificationOptions['urgency'] }),
      })
    } catch (error) {
      console.warn('[ai-session] notification failed:', error)
    }
  }

  // The router's hooks receive a session but not the event, so the event is left here for them. It
  // is set right before `route`, which calls the hooks synchronously, so they see the event that
  // caused the call.
  let latest: AiSessionEvent | null = null
  const tell = ({ backendSessionId, threadId }: PageAiSession) => {
    if (backendSessionId && latest) void notifyRuntimeEvent(backendSessionId, threadId, latest)
  }
  const route = createLegacySessionEventRouter(
    state,
    {
      onSessionReady(session) {
        tell(session)
        void ai.drainQueueOnce(session)
      },
      onPendingPermission: tell,
      onSessionError: tell,
    },
    dropSnooze,
  )

  // Null means that the legacy router has to deal with the event. That is so if a session with
  // this key isn't a view, or if nothing is known about the key. A thread without a session is a
  // valid result, as its summary may be enough for a notification.
  function findSessionForRuntimeKey(
    sessionKey: string,
  ): { threadId: string; session: PageAiSession | null } | null {
    const held = Object.values(state.aiSessions).filter(
      ({ backendSessionId }) => backendSessionId === sessionKey,
    )
    if (held.some(session => !isAiSessionView(session))) return null
    const threadId = threadForRuntimeKey(state, sessionKey)
    if (threadId) {
      const session = state.aiSessions[aiThreadSessionKey(threadId)]
      // The thread's session may run under another key by now. If the event is for `s1` and the
      // session has `s2`, the thread is still returned, but without the session, so that a late
      // event doesn't change it.
      return { threadId, session: session && held.includes(session) ? session : null }
    }
    const other = held.find(({ purpose }) => purpose !== 'default')
    return other ? { threadId: other.threadId, session: other } : null
  }
  // The summary decides if there is one, even if the session on the page says something else. With
  // neither, the thread doesn't count as idle.
  function isIdle(threadId: string, session: PageAiSession | null): boolean {
    const summary = state.aiThreadSummaries[threadId]
    if (summary) return summary.status === 'ready' && !summary.pending.length
    return session !== null && session.status === 'ready' && !hasPendingInput(session)
  }

  return {
    handleAiSessionEvent(payload) {
      const { sessionKey, event } = payload
      const found = findSessionForRuntimeKey(sessionKey)
      if (!found) {
        latest = event
        route(payload)
        return
      }
      const { threadId, session } = found
      if (!session && !state.aiThreadSummaries[threadId]) return
      const isCancelled = event.kind === 'done' && event.reason === 'cancelled'
      if (session && event.kind === 'user-prompt') session.error = null
      // Other ends of a turn leave the start time alone here.
      if (session && (event.kind === 'error' || isCancelled)) session.turnStartedAtMs = null
      // A turn that was cancelled isn't news, nor is a `done` while the thread still works or
      // waits for an answer.
      const isNews =
        event.kind === 'error' ||
        event.kind === 'permission-request' ||
        event.kind === 'question-request' ||
        event.kind === 'agent-notification' ||
        (event.kind === 'done' && !isCancelled && isIdle(threadId, session))
      if (isNews) void notifyRuntimeEvent(sessionKey, threadId, event)
    },
  }
}
