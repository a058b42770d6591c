/*
 * Keeps the summaries of all AI threads in the app state and derives the sorted list, the grouping
 * by project and the unread marks from them. Summaries arrive by loading the whole list or by
 * single change and removal events, and both ways end in the same hold and drop steps. Events are
 * numbered, so a list that was requested earlier can't overwrite what an event said since. Marking
 * threads read or unread changes the page first and passes through the same event path.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { SessionMarks } from './sessions/session-marks.ts'
import { holdSummary } from './sessions/held-sessions.ts'
import { registerRuntimeKey } from './sessions/runtime-keys.ts'

export interface ThreadSummaries {
  getAiThreadSummary: (threadId: string) => AiThreadSummary | null
  /** All threads. The one that was changed last comes first. */
  aiThreadSummaryList: ComputedRef<readonly AiThreadSummary[]>
  summariesByProject: ComputedRef<ReadonlyMap<string, readonly AiThreadSummary[]>>
  /** False until the first list has loaded or failed. Until then, a project that seems to have no threads may have some. */
  areAiThreadsKnown: Readonly<Ref<boolean>>
  /** True once the list of threads has loaded. From then on, a thread without a summary doesn't exist. */
  areAiThreadsComplete: Readonly<Ref<boolean>>
  loadAiThreadSummaries: () => Promise<void>
  handleAiThreadSummaryChanged: (payload: { summary: AiThreadSummary }) => void
  handleAiThreadSummaryRemoved: (payload: { threadId: string }) => void
  isAiThreadUnread: (threadId: string) => boolean
  canMarkAiThreadUnread: (threadId: string) => boolean
  markAiThreadsRead: (threadIds: readonly string[]) => void
  markAiThreadUnread: (threadId: string) => void
}

/** Ids of threads that the user has marked as unread. If such a thread is visible, its mark isn't removed immediately. */
export const markedUnreadThreads = new Set<string>()

export function createThreadSummaries(
  state: AppState,
  store: Pick<ProjectResolvers, 'getProjectForCwd'> & Pick<SessionMarks, 'clearAiSessionBadge'>,
  dropSnooze: (key: string) => void,
): ThreadSummaries {
  const summaries = () => state.aiThreadSummaries
  const areAiThreadsKnown = ref(false)
  const areAiThreadsComplete = ref(false)
  // Counts events and never goes back. A load remembers its value at the start and compares the
  // numbers in heardAt with it.
  let events = 0
  let loads = 0
  /**
   * By thread id, the number of the latest event about the thread. If a list was requested before that event, its entry is
   * outdated.
   */
  const heardAt = new Map<string, number>()
  const hear = (threadId: string) => heardAt.set(threadId, ++events)

  // Tells whether a change deserves the user's attention: a pending request with a new key, except
  // agent calls, or a completion badge that wasn't there before. If key a was held and a and b
  // arrive, b is news. An archived thread never has any.
  function hasNews(held: AiThreadSummary, { archived, pending, unreadBadge }: AiThreadSummary): boolean {
    if (archived) return false
    const known = new Set(held.pending.map(({ key }) => key))
    return (
      pending.some(({ key, kind }) => kind !== 'agentCall' && !known.has(key)) ||
      (unreadBadge === 'completion' && held.unreadBadge !== 'completion')
    )
  }
  function hold(summary: AiThreadSummary): void {
    const { threadId, purpose, runtimeSessionKey } = summary
    const held = summaries()[threadId]
    // Must run before the new summary is stored, as it compares the two. A thread that is held for
    // the first time keeps its snooze.
    if (held && hasNews(held, summary)) dropSnooze(aiThreadSessionKey(threadId))
    // Only threads with no purpose or the default one register their runtime key. For the others,
    // null is passed.
    registerRuntimeKey(state, threadId, !purpose || purpose === 'default' ? runtimeSessionKey : null)
    holdSummary(state, summary)
  }
  function drop(threadId: string): void {
    registerRuntimeKey(state, threadId, null)
    delete summaries()[threadId]
    dropSnooze(aiThreadSessionKey(threadId))
  }
  function handleAiThreadSummaryChanged({ summary }: { summary: AiThreadSummary }): void {
    hear(summary.threadId)
    hold(summary)
  }

  // Dates are parsed once per thread and not in each comparison. Equal times are ordered by thread
  // id, so the order doesn't depend on how the summaries were inserted.
  const aiThreadSummaryList = computed(() =>
    Object.values(summaries())
      .map(summary => ({ summary, at: Date.parse(summary.updatedAt) }))
      .toSorted((a, b) => b.at - a.at || (a.summary.threadId < b.summary.threadId ? -1 : 1))
      .map(({ summary }) => summary),
  )
  const summariesByProject = computed(() => {
    const byProject = new Map<string, AiThreadSummary[]>()
    for (const summary of aiThreadSummaryList.value) {
      // Skipped here because the fallback to cwd below could otherwise put such a thread into a
      // project.
      if (summary.purpose === 'orvo' && !summary.projectRootPath) continue
      const project = store.getProjectForCwd(summary.projectRootPath ?? summary.cwd)
      if (!project) continue
      const known = byProject.get(project.id)
      if (known) known.push(summary)
      else byProject.set(project.id, [summary])
    }
    return byProject
  })

  // A session may be held under its runtime key or its thread key. Returns the first that has a
  // loaded session, or null if neither has.
  const keyOf = (threadId: string) => {
    const keys = [summaries()[threadId]?.runtimeSessionKey, aiThreadSessionKey(threadId)]
    return keys.find(key => key && state.aiSessions[key]) ?? null
  }
  function badgeOf(threadId: string) {
    const key = keyOf(threadId)
    // A loaded session decides alone, even when its badge is null and the summary still has one.
    return key ? state.aiSessions[key]!.unreadBadge : (summaries()[threadId]?.unreadBadge ?? null)
  }
  const isAiThreadUnread = (threadId: string) => badgeOf(threadId) === 'completion'
  function canMarkAiThreadUnread(threadId: string): boolean {
    const summary = summaries()[threadId]
    // Any existing badge prevents the mark, so it can't replace a question.
    return !!summary && !summary.archived && badgeOf(threadId) === null
  }

  return {
    getAiThreadSummary: threadId => summaries()[threadId] ?? null,
    aiThreadSummaryList,
    summariesByProject,
    areAiThreadsKnown,
    areAiThreadsComplete,
    async loadAiThreadSummaries() {
      const isCurrent = createStaleResultGuard(state)
      // If five events came before the request and a sixth arrives during it, the thread of the
      // sixth counts as newer and its listed entry is ignored.
      const [load, before] = [++loads, events]
      // Runs on failure too, but the error still goes to the caller and areAiThreadsComplete stays
      // as it was.
      const listed = await invokeBackend('list_ai_thread_summaries').finally(
        () => (areAiThreadsKnown.value = true),
      )
      // Only the latest of several overlapping loads is applied.
      if (!isCurrent() || load !== loads) return
      const isNewer = (threadId: string) => (heardAt.get(threadId) ?? 0) > before
      const ids = new Set(listed.map(({ threadId }) => threadId))
      // A thread missing from the list was deleted, unless an event about it came after the
      // request.
      for (const id of Object.keys(summaries())) if (!ids.has(id) && !isNewer(id)) drop(id)
      for (const summary of listed) if (!isNewer(summary.threadId)) hold(summary)
      // Later loads start at this count or higher, so these numbers could never count as newer
      // again.
      for (const [id, at] of heardAt) if (at <= before) heardAt.delete(id)
      areAiThreadsComplete.value = true
    },
    handleAiThreadSummaryChanged,
    handleAiThreadSummaryRemoved({ threadId }) {
      // Removals are numbered as well, or a list requested before would bring the thread back.
      hear(threadId)
      drop(threadId)
    },
    isAiThreadUnread,
    canMarkAiThreadUnread,
    markAiThreadsRead(threadIds) {
      for (const threadId of threadIds.filter(isAiThreadUnread)) {
        markedUnreadThreads.delete(threadId)
        store.clearAiSessionBadge(keyOf(threadId) ?? aiThreadSessionKey(threadId))
        const summary = summaries()[threadId]
        if (!summary) continue
        const activity = summary.activity === 'completion' ? null : summary.activity
        // Going through the event handler keeps a list that is still loading from restoring the
        // old badge.
        handleAiThreadSummaryChanged({ summary: { ...summary, unreadBadge: null, activity } })
      }
    },
    markAiThreadUnread(threadId) {
      if (!canMarkAiThreadUnread(threadId)) return
      markedUnreadThreads.add(threadId)
      const key = keyOf(threadId)
      if (key) state.aiSessions[key]!.unreadBadge = 'completion'
      const summary = summaries()[threadId]!
      const activity = summary.activity ?? 'completion'
      // If the summary had no completion badge yet, this counts as news and also ends the thread's
      // snooze. When the backend call below fails, the error is recorded and the mark stays in the
      // page.
      handleAiThreadSummaryChanged({ summary: { ...summary, unreadBadge: 'completion', activity } })
      invokeBackend('mark_ai_session_unread', { threadId }).catch((error: unknown) =>
        recordError(state, 'ai', error, { what: 'Could not mark the thread as unread' }),
      )
    },
  }
}
