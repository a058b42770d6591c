import { OWN_WINDOW } from '../clients.ts'
import type { Backend, Handlers } from '../service.ts'
import type { PageSessions } from './page-sessions.ts'
import type { Threads } from './threads.ts'

/** Commands for sessions that belong to no thread. */
export function createPageSessionHandlers(
  backend: Backend,
  threads: Threads,
  sessions: PageSessions,
): Handlers {
  /** Stops the running one-shot requests. The key is the `threadId` of a request's `spec`. */
  const stops = new Map<string, AbortController>()
  backend.onClientGone(client => sessions.heard.drop(client))
  return {
    async create_ai_session({ spec, allowLowDisk }) {
      const settled = { ...spec, ...(await threads.prepareFolder(spec, allowLowDisk)) }
      return { id: sessions.create(settled), spec: settled }
    },
    async init_ai_session({ sessionId }) {
      await sessions.init(sessionId)
      return null
    },
    async close_ai_session({ sessionId }) {
      await sessions.close(sessionId)
      return null
    },
    async stop_ai_session({ sessionId }) {
      await sessions.stop(sessionId)
      return null
    },
    send_ai_prompt({ sessionId, prompt, attachments, mode, budgetOverride }) {
      sessions.send(sessionId, prompt, attachments, mode, budgetOverride)
      return null
    },
    // The protocol between Orvo and agents has no request for compacting the context. Agents do it themselves.
    compact_ai_session_context: () => ({ compacted: false }),
    // The page keeps the transcripts of these sessions, so nothing has to be stored here.
    snapshot_ai_session_state: () => null,
    record_ai_turn_stats: () => null,
    async set_ai_config_option({ sessionId, configId, value }) {
      await sessions.setOption(sessionId, configId, value)
      return null
    },
    async update_ai_session_spec({ sessionId, update }) {
      await sessions.updateSpec(sessionId, update)
      return null
    },
    get_ai_session_config_options_by_session_id: ({ sessionId }) => sessions.configOptions(sessionId),
    get_ai_session_available_commands_by_session_id: ({ sessionId }) => sessions.commands(sessionId),
    send_ai_prompt_and_collect: ({ sessionId, ...question }) => sessions.collect(sessionId, question),
    async run_warmable_ephemeral_ai_request({ warmupKey, spec, ...question }) {
      const stop = new AbortController()
      stops.set(spec.threadId, stop)
      try {
        return await sessions.runOnce(warmupKey, spec, { ...question, signal: stop.signal })
      } finally {
        stops.delete(spec.threadId)
      }
    },
    stop_ephemeral_ai_request({ threadId }) {
      stops.get(threadId)?.abort()
      return null
    },
    prewarm_ephemeral_ai_request({ warmupKey, spec }) {
      sessions.prewarm(warmupKey, spec)
      return null
    },
    set_ai_event_interest({ sessionIds }, from = OWN_WINDOW) {
      sessions.heard.set(from, sessionIds)
      return null
    },
  }
}
