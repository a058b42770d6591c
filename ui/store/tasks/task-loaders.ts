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
  ensureProjectTasks: (projectId: string, force?: boolean) => Promise<void>
  /** Preloads the tasks of a board that is about to be rendered. Errors are left to the board. */
  prepareProjectTasks: (projectId: string) => void
  ensureTaskTimeline: (taskId: string, force?: boolean) => Promise<void>
  /** Call after a review: its report is only part of the whole timeline. */
  refreshTaskTimelineReports: (taskId: string) => Promise<void>
  ensureTaskSliceProposals: (taskId: string, force?: boolean) => Promise<void>
  /** Call after a reconnection: reloads everything that is in use. */
  reloadLoadedTasks: () => Promise<void>
}
type Store = Pick<ProjectResolvers, 'getProjectById'> & Pick<RepositoryReads, 'refreshGitLinkedWorktrees'>
/** Time limit for the board to render. */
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

  /** The backend may have created worktrees while the project wasn't subscribed. */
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
      // Awaited in `load`. Without this, an earlier rejection would count as unhandled.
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
        // Applied before the statuses are awaited, as events during that time must find the tasks.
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
    ensureProjectTasks: (projectId, force) => ensure('project', projectId, force),
    prepareProjectTasks(projectId) {
      if (!canReadTasks(state.settings)) return
      // Keeps the subscription until the board has its own.
      const held = [registerTaskInterest(projectId), leases.acquire('project', projectId, true)]
      setTimeout(() => held.forEach(release => release()), PREPARED_MS)
      ensure('project', projectId).catch(() => {})
    },
    ensureTaskTimeline: (taskId, force) => ensure('timeline', taskId, force),
    ensureTaskSliceProposals: (taskId, force) => ensure('proposals', taskId, force),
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
