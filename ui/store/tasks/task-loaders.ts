import type { Task } from '@shared/contract/task-records.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'
import type { AppState } from '@/model/app/app-state.ts'
import {
  removeLoadedTask,
  setProjectTasks,
  setTaskProposals,
  setTaskTimeline,
  upsertLoadedTask,
} from '@/model/tasks/task-changes.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard, getBackendGenerationKey } from '../app/stale-results.ts'
import { markGitWorktreeChanged } from '../git/cwd-revisions.ts'
import type { RepositoryReads } from '../git/repository-reads.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import { canReadTasks } from './task-access.ts'
import { registerTaskInterest, whenTaskInterestIsTold } from './task-interest.ts'
import { getTaskLeaseRegistry, type TaskLeaseKind } from './task-leases.ts'

export interface TaskLoaders {
  ensureTaskStatuses: () => Promise<void>
  ensureProjectTasks: (projectId: string) => Promise<void>
  /** Loads the tasks of a board that will be opened next. Errors aren't shown here, but by the board. */
  prepareProjectTasks: (projectId: string) => void
  ensureTaskTimeline: (taskId: string) => Promise<void>
  /** Call after a review by an agent. Only the review reports are loaded again, not the whole history. */
  refreshTaskTimelineReports: (taskId: string) => Promise<void>
  ensureTaskSliceProposals: (taskId: string) => Promise<void>
  /** Call after a reconnection. Loads all task data that is in use again. */
  reloadLoadedTasks: () => Promise<void>
}
type Store = Pick<ProjectResolvers, 'getProjectById'> & Pick<RepositoryReads, 'refreshGitLinkedWorktrees'>
/** How long the data of a prepared board is kept up to date, in milliseconds. By then, the board should be visible. */
const PREPARED_MS = 10_000
type Apply = () => void
type Read = (key: string) => Promise<Apply>

export function createTaskLoaders(state: AppState, store: Store): TaskLoaders {
  const { tasks } = state
  const leases = getTaskLeaseRegistry(state)
  const flights = new Map<string, Promise<void>>()

  function shared(id: string, run: () => Promise<void>): Promise<void> {
    const flight = run().finally(() => {
      if (flights.get(id) === flight) flights.delete(id)
    })
    flights.set(id, flight)
    return flight
  }
  const flightId = (kind: string, key: string) => `${getBackendGenerationKey(state)} ${kind} ${key}`

  function ensureTaskStatuses(): Promise<void> {
    if (tasks.statuses.length) return Promise.resolve()
    const id = flightId('statuses', '')
    const load = async () => {
      const isCurrent = createStaleResultGuard(state)
      const statuses = await invokeBackend('list_task_statuses')
      if (isCurrent()) tasks.statuses = statuses
    }
    return flights.get(id) ?? shared(id, load)
  }

  /**
   * Tasks may have worktrees that the page doesn't know, because it got no events for the project. Reloads the list of worktrees
   * in that case.
   */
  function findNewWorktrees(projectId: string, list: readonly Task[]): void {
    const known = state.git.linkedWorktrees[projectId]
    const paths = new Set(known?.map(({ path }) => path))
    const isNew = ({ envId }: Task) => {
      const path = envId && worktreePathOfEnvId(envId)
      return !!path && !paths.has(path)
    }
    const project = store.getProjectById(projectId)
    if (!known || !project || !list.some(isNew)) return
    markGitWorktreeChanged(project.path)
    void store.refreshGitLinkedWorktrees(projectId)
  }

  const reads: Record<TaskLeaseKind, Read> = {
    async project(projectId) {
      const statuses = ensureTaskStatuses()
      // The promise is awaited later, in `load`. If it were rejected before that, the error would count as unhandled.
      statuses.catch(() => {})
      await whenTaskInterestIsTold()
      const list = await invokeBackend('list_tasks', { projectId })
      return () => {
        setProjectTasks(tasks, projectId, list)
        findNewWorktrees(projectId, list)
      }
    },
    async timeline(taskId) {
      const found = await invokeBackend('get_task', { taskId })
      return () => {
        if (!found) return removeLoadedTask(tasks, taskId)
        upsertLoadedTask(tasks, found.task)
        setTaskTimeline(tasks, taskId, found.timeline, found.reviews)
      }
    },
    async proposals(taskId) {
      const list = await invokeBackend('list_task_slice_proposals', { taskId })
      return () => setTaskProposals(tasks, taskId, list)
    },
  }
  const isLoaded: Record<TaskLeaseKind, (key: string) => boolean | undefined> = {
    project: key => tasks.byProject[key]?.loaded,
    timeline: key => tasks.timelines[key]?.loaded,
    proposals: key => tasks.proposals[key]?.loaded,
  }

  async function load(kind: TaskLeaseKind, key: string): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    const revision = leases.revision(kind, key)
    const release = leases.acquire(kind, key)
    try {
      const apply = await reads[kind](key)
      if (isCurrent() && leases.revision(kind, key) === revision) {
        // The tasks are stored before waiting for the statuses, because events that arrive during that time refer to them.
        apply()
        leases.fresh(kind, key)
      }
      if (kind === 'project') await ensureTaskStatuses()
    } finally {
      release()
    }
  }
  function ensure(kind: TaskLeaseKind, key: string, force = false): Promise<void> {
    if (!force && !leases.isDirty(kind, key) && isLoaded[kind](key)) return Promise.resolve()
    const id = flightId(kind, key)
    const flight = flights.get(id)
    if (!flight) return shared(id, () => load(kind, key))
    return flight.then(() =>
      flightId(kind, key) === id && leases.isDirty(kind, key) ? ensure(kind, key) : undefined,
    )
  }

  return {
    ensureTaskStatuses,
    ensureProjectTasks: projectId => ensure('project', projectId),
    prepareProjectTasks(projectId) {
      if (!canReadTasks(state.settings)) return
      // Receives events for the project until the board does so itself.
      const held = [registerTaskInterest(projectId), leases.acquire('project', projectId, true)]
      setTimeout(() => held.forEach(release => release()), PREPARED_MS)
      ensure('project', projectId).catch(() => {})
    },
    ensureTaskTimeline: taskId => ensure('timeline', taskId),
    ensureTaskSliceProposals: taskId => ensure('proposals', taskId),
    async refreshTaskTimelineReports(taskId) {
      const isCurrent = createStaleResultGuard(state)
      await flights.get(flightId('timeline', taskId))?.catch(() => {})
      if (!isCurrent()) return
      leases.invalidate('timeline', [taskId])
      if (leases.active('timeline').includes(taskId)) await ensure('timeline', taskId, true)
    },
    async reloadLoadedTasks() {
      leases.invalidate('project', Object.keys(tasks.byProject))
      leases.invalidate('timeline', Object.keys(tasks.timelines))
      leases.invalidate('proposals', Object.keys(tasks.proposals))
      const kinds: TaskLeaseKind[] = ['project', 'timeline', 'proposals']
      await Promise.allSettled(kinds.flatMap(kind => leases.active(kind).map(key => ensure(kind, key, true))))
    },
  }
}
