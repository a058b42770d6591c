import { setImmediate as nextRound } from 'node:timers/promises'
import { threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import { OWN_WINDOW } from '../clients.ts'
import type { Backend, Handlers } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import type { Monitors } from './monitors/monitors.ts'
import { resolveNotification } from './runtime-notification.ts'
import { summarizeThread } from './summarize-thread.ts'
import { prepareAttachmentRemoval } from './prompts/remove-attachments.ts'
import { normalizeTitle, prepareTitle } from './thread-titles.ts'
import type { Threads } from './threads.ts'
import type { WorkThreads } from './work-threads.ts'

/** Commands of the lists of threads: titles, pins, archiving, deleting, and the notifications about threads. */
export function createThreadListHandlers(
  backend: Backend,
  threads: Threads,
  work: WorkThreads,
  monitors: Monitors,
): Handlers {
  return {
    prepare_ai_title_generation: ({ cwd, userPrompt }) =>
      prepareTitle(readSettings(backend.database.documents), cwd, userPrompt),
    normalize_generated_ai_title: ({ raw }) => normalizeTitle(raw),
    set_ai_session_generated_title({ threadId, title }) {
      const { record } = threads.get(threadId)
      record.details.generatedTitle = title.trim() || null
      record.tellSummary()
      return null
    },
    async list_ai_thread_summaries() {
      const summaries = threads.listSummaries()
      // Lets other requests be answered before the list is sent, because reading and sending thousands of summaries both take
      // long.
      await nextRound()
      return summaries
    },
    list_ai_session_history: () =>
      threads.listSummaries().map(summary => ({
        ...threadSummaryToHistoryEntry(summary),
        generatedTitle: summary.generatedTitle ?? null,
      })),
    list_unsent_ai_prompts: ({ root }) => threads.listUnstarted(root),
    set_ai_session_archived({ threadId, archived }) {
      threads.get(threadId).setArchived(archived)
      return null
    },
    set_ai_session_pinned({ threadId, pinned }) {
      const { record } = threads.get(threadId)
      record.details.pinned = pinned
      record.tellSummary()
      return null
    },
    async delete_ai_session_history_entry({ threadId }) {
      monitors.forget(threadId)
      const thread = threads.find(threadId)
      // Ends the agent first: looking for attachments in all other threads may take seconds, in which it would go on.
      await thread?.close()
      const removeAttachments = thread && (await prepareAttachmentRemoval(backend, thread.record.view))
      await threads.delete(threadId)
      // A task or an automation may wait for an answer there.
      work.stop(threadId)
      removeAttachments?.()
      backend.database.clearLog()
      return null
    },
    async resolve_ai_runtime_notification({ sessionKey, event }) {
      const thread = threads.findBySession(sessionKey)
      if (!thread) return null
      const { view, details } = thread.record
      // No notification for the turn of a task's step, because the task has notifications of its own.
      const asked = view.turns.findLast(({ role }) => role === 'user')
      const isStep = asked?.source?.kind === 'taskStep'
      if (isStep && event.kind !== 'agent-notification') return null
      const projects = listProjects(backend.database.documents)
      if (event.kind === 'done') {
        // Only once the turn is closed, it is known if the agent goes on with its goal or with a prompt that waited.
        if (!view.turns.at(-1)?.streaming) await thread.work.whenIdle()
        // "Finished" would otherwise be the last that the person hears of an agent that now asks them something.
        if (thread.isWorking || thread.work.state === 'waits') return null
      }
      const isOfGoal = view.goal?.status === 'active' || details.goalTurnId === view.turns.at(-1)?.id
      const goal = isOfGoal ? view.goal : null
      // No "finished" notification if the agent has sent one itself in this turn. Nor for a turn that a monitor has started: its
      // agent sends a notification only if there is news.
      const toldAtMs = details.agentNotification?.createdAtMs ?? 0
      const tellsItself = asked?.author?.kind === 'monitor' || toldAtMs > (asked?.submittedAtMs ?? Infinity)
      if (event.kind === 'done' && !goal && tellsItself) return null
      return resolveNotification(
        readSettings(backend.database.documents),
        projects,
        summarizeThread(view, details),
        event,
        goal,
      )
    },
    set_ai_session_interest({ threadIds, resyncThreadIds }, from = OWN_WINDOW) {
      threads.show(from, threadIds, resyncThreadIds)
      return null
    },
  }
}
