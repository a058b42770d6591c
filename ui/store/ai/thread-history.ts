import {
  type AiSessionHistoryEntry,
  type AiThreadSummary,
  threadSummaryToHistoryEntry,
} from '@shared/ai/thread-summary.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import { computed, type ComputedRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { mergeOrder, sameList } from '@/model/app/lists.ts'
import { listWords } from '@/model/app/texts/formats.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { resolveAiThreadEntry, threadDisplayTitle } from '@/model/ai/threads/thread-entries.ts'
import {
  isAssistantThreadPurpose,
  isListableThreadLink,
  isUserThreadPurpose,
} from '@/model/ai/threads/thread-purposes.ts'
import { type AiHistoryProjectGroup, sortThreadEntries } from '@/model/explorer/ai-tree.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { recordError } from '../app/app-log.ts'
import { computedEach } from '../app/computed-each.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { createUndoToastManager } from '../app/undo-toasts.ts'
import { forgetSentContexts } from './prompts/sent-prompts.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { AiThreadTabs } from '../workspace/panes/ai-thread-tabs.ts'

export interface ThreadHistory {
  getActiveAiSessionEntriesForProject: (projectId: string) => AiSessionHistoryEntry[]
  /** Lists the threads of each project. With `withOthers`, a last group has the threads without a project. */
  listAiThreadGroups: (projects: readonly Project[], withOthers: boolean) => AiHistoryProjectGroup[]
  getArchivedAiSessionHistoryGroupedByProject: () => AiHistoryProjectGroup[]
  deleteAiSessionHistoryEntry: (threadId: string) => Promise<void>
  findLiveAiSession: (threadId: string) => PageAiSession | null
  setAiSessionArchived: (threadId: string, archived: boolean) => Promise<void>
  unarchiveReturnedThreads: (threadIds: readonly string[]) => Promise<void>
  /** Archives several threads. `from` is the name of their project or list, which the toast mentions. */
  archiveAiSessions: (threadIds: readonly string[], from: string) => Promise<void>
  archiveAllAiSessionsForProject: (projectId: string) => Promise<void>
  setAiSessionPinned: (threadId: string, pinned: boolean) => Promise<void>
  renameAiSession: (threadId: string, title: string, options?: { rethrow?: boolean }) => Promise<boolean>
}

interface ThreadList {
  threads: readonly AiThreadSummary[]
  entries: ComputedRef<AiSessionHistoryEntry[]>
}
const MAX_NAMED = 3
/** Returns the key of a list of threads. `projectId` is null for the list of threads without a project. */
const placeKey = (isArchived: boolean, projectId: string | null) =>
  `${isArchived ? 'archived' : 'active'}:${projectId ?? ''}`

export function createThreadHistory(
  state: AppState,
  store: Pick<ProjectResolvers, 'getProjectIdForCwd'> & Pick<AiThreadTabs, 'closeArchivedAiThreads'>,
): ThreadHistory {
  const showUndoToast = createUndoToastManager(state, useToastQueue)
  const sessionsOf = (threadId: string) =>
    Object.values(state.aiSessions).filter(session => session.threadId === threadId)

  const fail = (what: string, error: unknown) => recordError(state, 'ai', error, { what })

  /**
   * Threads archived in this window. If undo brings their pane back, they are unarchived. Others were only opened to read them,
   * and stay archived.
   */
  const archivedHere = new Set<string>()
  async function archive(threadId: string, archived: boolean): Promise<void> {
    await invokeBackend('set_ai_session_archived', { threadId, archived })
    if (archived) archivedHere.add(threadId)
    else archivedHere.delete(threadId)
    // Applied immediately, as the backend's event about it may take a moment.
    const summary = state.aiThreadSummaries[threadId]
    if (summary) summary.archived = archived
    for (const session of sessionsOf(threadId)) {
      const { pendingPermissions, pendingPlan, pendingQuestions } = session
      const isAsking = pendingPermissions.length > 0 || pendingQuestions.length > 0 || !!pendingPlan
      session.archived = archived
      if (archived) session.unreadBadge = null
      else if (isAsking) session.unreadBadge = 'question'
    }
  }

  /**
   * Whether none of the threads is archived any more, because they were unarchived in another way or deleted. Undo is then
   * pointless.
   */
  const areBack = (threadIds: readonly string[]) =>
    !threadIds.some(id => state.aiThreadSummaries[id]?.archived)

  async function archiveAll(threadIds: readonly string[], from: string): Promise<void> {
    const archived: string[] = []
    let failure: unknown
    for (const id of threadIds)
      try {
        await archive(id, true)
        archived.push(id)
      } catch (error) {
        console.warn('Failed to archive AI session from bulk archive:', error)
        failure = error
      }
    const left = threadIds.length - archived.length
    if (left) fail(`Could not archive ${pluralizeCount(left, 'thread')}`, failure)
    if (!archived.length) return
    const reopen = store.closeArchivedAiThreads(archived)
    const isOne = archived.length === 1
    showUndoToast({
      title: isOne ? 'Thread archived' : 'Threads archived',
      description: `${isOne ? '1 thread' : `${archived.length} threads`} archived from ${from}.`,
      icon: 'lucide:archive',
      async undo() {
        for (const id of archived) await archive(id, false)
        reopen?.()
      },
      isBack: () => areBack(archived),
    })
  }

  /**
   * Some threads may be busy or wait for an answer. Asks whether to archive these, too, as their requests would no longer be
   * visible.
   */
  async function chooseArchived(threadIds: readonly string[]): Promise<readonly string[]> {
    const isResting = (id: string) => {
      const thread = state.aiThreadSummaries[id]
      return !thread?.busy && !thread?.pending.length
    }
    const atWork = threadIds.filter(id => !isResting(id))
    if (!atWork.length) return threadIds
    const hasOthers = atWork.length < threadIds.length
    const named = atWork.slice(0, MAX_NAMED).map(id => {
      const entry = resolveAiThreadEntry(state, id)
      return `“${entry ? threadDisplayTitle(entry) : state.aiThreadSummaries[id]?.title}”`
    })
    const unnamed = atWork.length - named.length
    const who = listWords([...named, ...(unnamed ? [pluralizeCount(unnamed, 'other')] : [])])
    const someStop = atWork.some(id => state.aiThreadSummaries[id]!.pending.length)
    const answer = await askConfirmation({
      title: 'Some threads are at work',
      description: `${who} ${atWork.length === 1 ? 'is at work or waits' : 'are at work or wait'} for you. Agents work on when their threads are archived, but you no longer see them.${someStop ? ' Only those that wait for you are stopped.' : ''}`,
      ...(hasOthers
        ? { confirmLabel: 'Archive the others', secondaryLabel: 'Archive all' }
        : { confirmLabel: 'Archive all' }),
    })
    if (!answer) return []
    // Threads that became busy while the question was open are left out, because the user hasn't agreed to archive them.
    return answer === 'secondary' || !hasOthers
      ? threadIds
      : threadIds.filter(id => !atWork.includes(id) && isResting(id))
  }

  /** Returns the key of the list that contains the thread, or null if it is in no list. */
  const placeOf = computedEach(({ archived, cwd, link, projectRootPath, purpose }: AiThreadSummary) => {
    const isAssistant = isAssistantThreadPurpose(purpose)
    // The assistant's active threads have their own list. Its archived ones are listed here.
    if (!isUserThreadPurpose(purpose) || (!archived && isAssistant) || !isListableThreadLink(link))
      return null
    const isOfNone = isAssistant && !projectRootPath
    return placeKey(archived, isOfNone ? null : store.getProjectIdForCwd(projectRootPath ?? cwd))
  })
  const entryOf = computedEach(threadSummaryToHistoryEntry)
  /** The lists of threads. A changed thread only updates the list that contains it. */
  const lists = computed<ReadonlyMap<string, ThreadList>>(before => {
    const byPlace = new Map<string, AiThreadSummary[]>()
    for (const thread of Object.values(state.aiThreadSummaries)) {
      const place = placeOf(thread)
      if (place === null) continue
      const threads = byPlace.get(place)
      if (threads) threads.push(thread)
      else byPlace.set(place, [thread])
    }
    return new Map(
      [...byPlace].map(([place, threads]) => {
        const known = before?.get(place)
        if (known && sameList(known.threads, threads)) return [place, known]
        return [place, { threads, entries: computed(() => sortThreadEntries(threads.map(entryOf))) }]
      }),
    )
  })
  const entriesAt = (isArchived: boolean, projectId: string | null) =>
    lists.value.get(placeKey(isArchived, projectId))?.entries.value ?? []
  const entriesOf = (projectId: string | null) => entriesAt(false, projectId)

  return {
    getActiveAiSessionEntriesForProject: entriesOf,
    listAiThreadGroups(projects, withOthers) {
      const others = withOthers ? entriesOf(null) : []
      return [
        ...projects.map(project => ({ project, entries: entriesOf(project.id) })),
        ...(others.length ? [{ project: null, entries: others }] : []),
      ]
    },
    getArchivedAiSessionHistoryGroupedByProject() {
      const { explorer, data } = state
      const ids = data.projects.map(({ id }) => id)
      return [...mergeOrder(explorer.projectOrder, ids), null].flatMap(id => {
        const entries = entriesAt(true, id)
        const project = data.projects.find(other => other.id === id) ?? null
        return entries.length ? [{ project, entries }] : []
      })
    },
    async deleteAiSessionHistoryEntry(threadId) {
      const thread = await invokeBackend('get_ai_session_view', { threadId })
      await invokeBackend('delete_ai_session_history_entry', { threadId })
      if (thread) forgetSentContexts(thread)
    },
    findLiveAiSession: threadId => sessionsOf(threadId)[0] ?? null,
    async setAiSessionArchived(threadId, archived) {
      const entry = resolveAiThreadEntry(state, threadId)
      const summary = state.aiThreadSummaries[threadId]
      // If an archived thread waits for an answer, nobody sees that, because lists and badges leave it out. So the user is asked
      // first.
      if (archived && summary?.pending.length) {
        const answer = await askConfirmation({
          title: `Archive “${entry ? threadDisplayTitle(entry) : summary.title}”?`,
          description: 'Its agent waits for your answer, and would be stopped.',
          confirmLabel: 'Archive anyway',
        })
        if (answer !== true) return
      }
      const stillTrue = summary?.busy && !summary.pending.length ? ' Its agent works on.' : ''
      // The thread is replaced in its pane before the request is sent, so that text that is typed meanwhile goes into the new
      // thread.
      const reopen = archived ? store.closeArchivedAiThreads([threadId]) : null
      try {
        await archive(threadId, archived)
      } catch (error) {
        reopen?.()
        console.warn('Failed to toggle AI session archived flag:', error)
        return fail(`Could not ${archived ? 'archive' : 'unarchive'} the thread`, error)
      }
      if (!archived || !entry) return
      showUndoToast({
        title: 'Thread archived',
        description: `"${threadDisplayTitle(entry)}" was archived.${stillTrue}`,
        icon: 'lucide:archive',
        async undo() {
          await archive(threadId, false)
          reopen?.()
        },
        isBack: () => areBack([threadId]),
      })
    },
    async unarchiveReturnedThreads(threadIds) {
      for (const id of threadIds) if (archivedHere.has(id)) await archive(id, false)
    },
    archiveAiSessions: archiveAll,
    async archiveAllAiSessionsForProject(projectId) {
      const threads = entriesOf(projectId).map(({ id }) => id)
      const chosen = await chooseArchived(threads)
      await archiveAll(chosen, state.data.projects.find(({ id }) => id === projectId)?.name ?? 'project')
    },
    async setAiSessionPinned(threadId, pinned) {
      try {
        await invokeBackend('set_ai_session_pinned', { threadId, pinned })
      } catch (error) {
        console.warn('Failed to toggle AI session pinned flag:', error)
        fail(`Could not ${pinned ? 'pin' : 'unpin'} the thread`, error)
      }
    },
    async renameAiSession(threadId, title, { rethrow = false } = {}) {
      const name = title.trim()
      if (!name) return false
      try {
        await invokeBackend('set_ai_session_generated_title', { threadId, title: name })
      } catch (error) {
        if (rethrow) throw error
        console.warn('Failed to rename AI session:', error)
        return false
      }
      return true
    },
  }
}
