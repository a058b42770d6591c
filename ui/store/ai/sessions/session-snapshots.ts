/*
 * Saves chosen session fields to the backend, debounced by one timer per thread. A watched change
 * is copied at once and sent after a pause, while a flush is sent immediately. Both end in the
 * same send, which first drops the thread's waiting timer, so no older copy is still due
 * afterwards.
 */
import type { AiSession } from '@shared/ai/session-records.ts'
import { watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'

/**
 * Feeds both the saved record and the watcher, so a field added here is stored and also triggers
 * saves.
 */
const FIELDS = [
  'model',
  'effort',
  'speed',
  'mode',
  'permissionMode',
  'extendedContext',
  'queuedPrompts',
  'unreadBadge',
] as const

/**
 * Changes to a thread at 0 and 300 ms give one save, at 800 ms.
 */
const SAVE_DELAY_MS = 500

const sessionSnapshot = (session: AiSession): Record<string, unknown> =>
  Object.fromEntries(FIELDS.map(field => [field, session[field]]))

export interface SessionSnapshotter {
  schedule: (threadId: string, snapshot: Record<string, unknown>) => void
  cancel: (threadId: string) => void
  flush: (session: AiSession) => void
  /** Saves a session after each change of its settings, queued prompts or badge. Call the returned function to stop. */
  follow: (read: () => AiSession | undefined) => () => void
}

/** Saves sessions that have no backend thread, shortly after each change. */
export function createSessionSnapshotter(): SessionSnapshotter {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  function cancel(threadId: string): void {
    clearTimeout(timers.get(threadId))
    timers.delete(threadId)
  }
  function send(threadId: string, snapshot: Record<string, unknown>): void {
    cancel(threadId)
    invokeBackend('snapshot_ai_session_state', { threadId, snapshot }).catch((error: unknown) =>
      console.error('[ai-session] snapshot failed:', error),
    )
  }
  function schedule(threadId: string, snapshot: Record<string, unknown>): void {
    cancel(threadId)
    timers.set(
      threadId,
      setTimeout(() => send(threadId, snapshot), SAVE_DELAY_MS),
    )
  }
  return {
    schedule,
    cancel,
    flush: session => send(session.threadId, sessionSnapshot(session)),
    follow: read =>
      watch(
        () => {
          // Only the reference to the queued prompts is tracked here, so they must be replaced,
          // not changed in place, to trigger a save.
          const session = read()
          return session && FIELDS.map(field => session[field])
        },
        () => {
          const session = read()
          if (session && !session.recovering) schedule(session.threadId, sessionSnapshot(session))
        },
      ),
  }
}
