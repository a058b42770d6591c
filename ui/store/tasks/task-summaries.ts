/*
 * Keeps a list of task summaries per project in the app state and updates it from backend events.
 * `ensure` subscribes before it requests a list, so changes that arrive meanwhile wait in a queue,
 * which `store` applies on top of the answer. A change that doesn't follow on the held revision
 * marks a gap, and a gap leads to another request. The reset counter ties async work to the period
 * in which it began, so that late results are dropped.
 */
import type { TaskSummaryChange, TaskSummarySnapshot } from '@shared/contract/task-records.ts'
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackendCapability, invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard, getBackendGenerationKey } from '../app/stale-results.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { createSupersedingReader } from '../app/superseding-reader.ts'
import { canReadTasks } from './task-access.ts'
import { syncTaskInterest } from './task-interest.ts'

const CAPABILITY = 'task-summaries-v1'
/** How many changes are kept while the list is being requested. With more, requesting it again is cheaper. */
const MAX_QUEUED = 256

export interface TaskSummaries {
  ensureProjectTaskSummaries: (projectId: string) => Promise<void>
  refreshTaskSummaries: () => Promise<void>
}

/** Applies a change to the stored list. Returns null if an earlier change is missing, so that the list must be loaded again. */
function applyChange(snapshot: TaskSummarySnapshot, change: TaskSummaryChange): TaskSummarySnapshot | null {
  // Revisions only compare within one epoch. With revision 4 held, 5 is applied, 3 and 4 are
  // already contained, and 6 returns null because 5 is missing.
  if (change.epoch !== snapshot.epoch || change.revision > snapshot.revision + 1) return null
  if (change.revision <= snapshot.revision) return snapshot
  const upserted = new Map(change.upserted.map(summary => [summary.id, summary]))
  const kept = snapshot.tasks
    .filter(({ id }) => !change.removedIds.includes(id))
    .map(summary => {
      const next = upserted.get(summary.id)
      // A known summary is replaced in its old position. What is then left in the map is new and
      // goes to the end.
      upserted.delete(summary.id)
      return next ?? summary
    })
  return { epoch: change.epoch, revision: change.revision, tasks: [...kept, ...upserted.values()] }
}

export function createTaskSummaries(state: AppState): TaskSummaries {
  const { tasks } = state
  const reader = createSupersedingReader()
  const queues = new Map<string, TaskSummaryChange[]>()
  const gaps = new Set<string>()
  let resets = 0
  let generation = getBackendGenerationKey(state)
  let subscription: Promise<() => void> | undefined

  function startOver(): void {
    resets++
    reader.clear()
    queues.clear()
    const ended = subscription
    subscription = undefined
    // The subscription may still be starting, so it is ended once it resolves. If it failed, there
    // is nothing to end.
    ended?.then(
      end => end(),
      () => {},
    )
  }
  function reset(): void {
    startOver()
    gaps.clear()
  }
  onAppStateReset(state, reset, { detached: true })
  watch(
    () => canReadTasks(state.settings),
    canRead => {
      if (canRead) return
      reset()
      delete tasks.summaries
    },
  )

  function apply(change: TaskSummaryChange): void {
    const snapshot = tasks.summaries?.[change.projectId]
    // Without a list there is nothing to update. The first load will contain the change.
    if (!snapshot) return
    const next = applyChange(snapshot, change)
    if (next) tasks.summaries![change.projectId] = next
    else gaps.add(change.projectId)
  }
  function handle(change: TaskSummaryChange): void {
    const queue = queues.get(change.projectId)
    if (queue) {
      if (queue.length < MAX_QUEUED) queue.push(change)
      else gaps.add(change.projectId)
      return
    }
    apply(change)
    // The reload runs in the background. If it fails, the gap stays marked, unless a reset cleared
    // it, and the next change or call tries again.
    if (gaps.has(change.projectId)) ensure(change.projectId, true).catch(() => {})
  }
  async function subscribe(isCurrent: () => boolean): Promise<void> {
    const counted = resets
    // Concurrent calls share one subscription. Its events are ignored after a reset, even if it
    // hasn't ended yet.
    subscription ??= subscribeBackendEvent('task-summary:changed', change => {
      if (resets === counted) handle(change)
    })
    try {
      await subscription
    } catch (error) {
      // Forgetting the failed subscription lets the next call try again. After a reset the
      // variable may already hold a newer one, which must stay.
      if (isCurrent()) subscription = undefined
      throw error
    }
  }
  function store(projectId: string, snapshot: TaskSummarySnapshot): void {
    // Access or the project itself may have gone while the request ran.
    if (!canReadTasks(state.settings) || !state.data.projects.some(({ id }) => id === projectId)) return
    tasks.summaries ??= {}
    const held = tasks.summaries[projectId]
    // An answer of the same epoch that is older than the held list must not set it back.
    if (held?.epoch !== snapshot.epoch || held.revision <= snapshot.revision)
      tasks.summaries[projectId] = snapshot
    // Sorted because a hole would count as a gap: after revision 4, the queue 7, 5, 6 is applied
    // as 5, 6, 7.
    for (const change of (queues.get(projectId) ?? []).toSorted((a, b) => a.revision - b.revision))
      apply(change)
  }

  async function ensure(projectId: string, force = false, isRetry = false): Promise<void> {
    if (!canReadTasks(state.settings) || !hasBackendCapability(CAPABILITY)) return
    if (!force && !gaps.has(projectId) && tasks.summaries?.[projectId]) return
    if (generation !== getBackendGenerationKey(state)) {
      startOver()
      generation = getBackendGenerationKey(state)
    }
    const isFresh = createStaleResultGuard(state)
    syncTaskInterest()
    const counted = resets
    const isCurrent = () => resets === counted && isFresh()
    await subscribe(isCurrent)
    if (!isCurrent()) return
    let queue: TaskSummaryChange[] | undefined
    try {
      await reader.run(['task-summary', generation, counted, projectId], {
        read() {
          queue = []
          queues.set(projectId, queue)
          // Cleared before the request, so that a gap found from here on concerns this answer and
          // causes the retry below.
          gaps.delete(projectId)
          return invokeBackend('list_task_summaries', { projectId })
        },
        publish: snapshot => isCurrent() && store(projectId, snapshot),
      })
    } catch (error) {
      if (isCurrent()) gaps.add(projectId)
      throw error
    } finally {
      // A later read may have put its own queue here, which must not be removed.
      if (queue && queues.get(projectId) === queue) queues.delete(projectId)
    }
    // Retried once at most. A gap that remains waits for the next change or call.
    if (!isRetry && resets === counted && gaps.has(projectId)) await ensure(projectId, true, true)
  }

  return {
    ensureProjectTaskSummaries: projectId => ensure(projectId),
    async refreshTaskSummaries() {
      // A project that fails neither stops the others nor rejects the whole refresh.
      await Promise.allSettled(Object.keys(tasks.summaries ?? {}).map(projectId => ensure(projectId, true)))
    },
  }
}
