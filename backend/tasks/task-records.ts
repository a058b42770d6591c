/*
 * Holds the tasks of projects in memory as one map per project, read from the store on first use.
 * A change runs against a copy of that map. What differs afterwards is written in one transaction,
 * and only then does the copy become the cached map. After that, the pages get their events and
 * the listeners are called, so both see the state that is already stored.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type {
  Task,
  TaskSliceProposal,
  TaskReviewRecord,
  TaskSummary,
  TaskTimelineAuthor,
  TaskTimelineEntry,
  TaskTimelineEvent,
} from '@shared/contract/task-records.ts'
import { type Client, Interests } from '../clients.ts'
import type { Backend } from '../service.ts'
import { withFacts } from './task-facts.ts'
import { TaskStore } from './task-store.ts'

type Tasks = ReadonlyMap<string, Task>
type Entry = TaskTimelineEntry & { taskId: string }

/** A set of changes to the tasks of a project. All of them are stored together, or none. */
export interface TaskEdit {
  readonly tasks: Tasks
  /** Returns a task. Throws if it doesn't exist. */
  get(taskId: string): Task
  /**
   * Keeps `updatedAt` as given, whereas `update` sets it to the present time even if the patch
   * contains another.
   */
  put(task: Task): void
  update(taskId: string, patch: Partial<Task>): Task
  /**
   * Takes the task out of the working map only. Its row is hidden by `deleteBatch` of the store,
   * which is a separate call.
   */
  remove(taskId: string): void
  entry(
    taskId: string,
    author: TaskTimelineAuthor,
    content: Omit<Entry, 'id' | 'taskId' | 'createdAt' | 'author'>,
  ): Entry
  event(taskId: string, author: TaskTimelineAuthor, event: TaskTimelineEvent): void
  /**
   * Stores an entry under its own id. If that id exists already, the store replaces only the body,
   * so the entry keeps its place in the timeline.
   */
  putEntry(entry: Entry): void
  /**
   * Only notes the removal, so that pages are told about it. No row is changed by this.
   */
  removeEntry(taskId: string, entryId: string): void
  putReview(taskId: string, review: TaskReviewRecord): void
  putProposal(taskId: string, proposal: TaskSliceProposal): void
}

/**
 * Serves as the content of summary events and also as the measure of whether one is needed. A
 * field added here therefore causes events whenever it changes.
 */
const toSummary = ({ id, number, title, status, updatedAt, workflow }: Task): TaskSummary => ({
  id,
  number,
  title,
  status,
  updatedAt,
  workflow: {
    state: workflow.state,
    pendingProposalId: workflow.pendingProposalId,
    completion: workflow.completion && { state: workflow.completion.state },
  },
})

function beginEdit(before: Tasks) {
  // The map is copied but the task objects are shared with the cache, so a task must be replaced
  // and never altered in place.
  const tasks = new Map(before)
  // Keyed by id, so an entry that is created and then put again in the same edit is written once,
  // in its last form.
  const entries = new Map<string, Entry>()
  const removedEntries: { taskId: string; entryId: string }[] = []
  const reviews: [string, TaskReviewRecord][] = []
  const proposals: [string, TaskSliceProposal][] = []

  const get = (taskId: string): Task => {
    const task = tasks.get(taskId)
    if (!task) throw new Error('This task no longer exists.')
    return task
  }
  const edit: TaskEdit = {
    tasks,
    get,
    put: task => void tasks.set(task.id, task),
    update(taskId, patch) {
      const task = { ...get(taskId), ...patch, updatedAt: Date.now() }
      tasks.set(taskId, task)
      return task
    },
    remove: taskId => void tasks.delete(taskId),
    entry(taskId, author, content) {
      const entry = { id: randomUUID(), taskId, createdAt: Date.now(), author, ...content }
      entries.set(entry.id, entry)
      return entry
    },
    event: (taskId, author, event) => void edit.entry(taskId, author, { kind: 'event', event }),
    putEntry: entry => void entries.set(entry.id, entry),
    removeEntry: (taskId, entryId) => void removedEntries.push({ taskId, entryId }),
    putReview: (taskId, review) => void reviews.push([taskId, review]),
    putProposal: (taskId, proposal) => void proposals.push([taskId, proposal]),
  }
  return { edit, tasks, entries, removedEntries, reviews, proposals }
}

/** Keeps all tasks in memory. Changes are made with `edit`, which stores them and tells the pages. */
export class TaskRecords {
  readonly store: TaskStore
  private readonly cache = new Map<string, Tasks>()
  /**
   * The database connection from which `cache` was filled.
   */
  private cached: object | undefined
  private readonly interest = new Interests()
  /** Changes with each start of the backend. Pages need it, because revisions begin at zero again. */
  private readonly epoch = Date.now()
  private readonly revisions = new Map<string, number>()
  private readonly listeners: ((projectId: string, changed: readonly Task[], before: Tasks) => void)[] = []

  constructor(private readonly backend: Backend) {
    // The database is asked for at each use, because a repair replaces its connection.
    this.store = new TaskStore(() => backend.database)
    backend.onClientGone(client => this.interest.drop(client))
  }

  onChange(listener: (projectId: string, changed: readonly Task[], before: Tasks) => void): void {
    this.listeners.push(listener)
  }
  setInterest(client: Client, projectIds: readonly string[]): void {
    this.interest.set(client, projectIds)
  }

  tasksOf(projectId: string): Tasks {
    const { connection } = this.store
    // Tasks read through an earlier connection may not match the present database, so those of all
    // projects are dropped.
    if (this.cached !== connection) this.cache.clear()
    this.cached = connection
    let tasks = this.cache.get(projectId)
    if (!tasks) {
      tasks = withFacts(new Map(this.store.listTasks(projectId).map(task => [task.id, task])))
      this.cache.set(projectId, tasks)
    }
    return tasks
  }
  /** Reads all tasks again after stored paths were replaced. Those in a moved worktree would seem to have lost it. */
  followMoves(): void {
    // Copied first, since clearing the cache would also empty the maps to compare with. Projects
    // not loaded yet need nothing, as they are read when first asked for.
    const earlier = new Map(this.cache)
    this.cache.clear()
    for (const [projectId, before] of earlier) {
      const tasks = [...this.tasksOf(projectId).values()]
      // All objects are new after reading, so only a comparison of their content shows what
      // changed.
      const changed = tasks.filter(task => !isDeepStrictEqual(task, before.get(task.id)))
      this.tellTasks(projectId, before, changed, [])
    }
  }
  /**
   * While an edit runs, this still gives the state before it. Work inside an edit has to use the
   * `get` of that edit.
   */
  find(taskId: string): Task | undefined {
    const projectId = this.store.projectOf(taskId)
    return projectId === undefined ? undefined : this.tasksOf(projectId).get(taskId)
  }
  /** Returns a task. Throws if it doesn't exist. */
  get(taskId: string): Task {
    const task = this.find(taskId)
    if (!task) throw new Error('This task no longer exists.')
    return task
  }
  summaries(projectId: string) {
    const tasks = [...this.tasksOf(projectId).values()].map(toSummary)
    // The revision is that of the last summary event. With 4 here, the next event for the project
    // carries 5.
    return { epoch: this.epoch, revision: this.revisions.get(projectId) ?? 0, tasks }
  }

  /**
   * Shows what the tasks would be after some work, derived facts included. Nothing done through
   * `edit` is stored or announced, but direct calls to the store would still take effect.
   */
  tryOut(projectId: string, work: (edit: TaskEdit) => void): Tasks {
    const { edit, tasks } = beginEdit(this.tasksOf(projectId))
    work(edit)
    return withFacts(tasks)
  }
  edit<T>(projectId: string, work: (edit: TaskEdit) => T): T {
    const before = this.tasksOf(projectId)
    const { edit, entries, proposals, removedEntries, reviews, tasks } = beginEdit(before)

    // If the work throws, the error leaves here before the cache is touched or anyone is told. The
    // work must be synchronous, because its changes are collected as soon as it returns.
    const { result, after, changed } = this.store.transaction(() => {
      const done = work(edit)
      const now = withFacts(tasks)
      // Compared by identity after the facts are derived, so tasks that the work didn't touch are
      // stored too if `withFacts` replaced them.
      const different = [...now.values()].filter(task => before.get(task.id) !== task)
      for (const task of different) this.store.putTask(task)
      for (const entry of entries.values()) this.store.putPart('entry', entry.taskId, entry)
      for (const [taskId, review] of reviews) this.store.putPart('review', taskId, review)
      for (const [taskId, proposal] of proposals) this.store.putPart('proposal', taskId, proposal)
      return { result: done, after: now, changed: different }
    })
    this.cache.set(projectId, after)

    const removedIds = [...before.keys()].filter(id => !after.has(id))
    this.tellTasks(projectId, before, changed, removedIds)
    this.tellParts([...entries.values()], removedEntries, proposals)
    // Called last, so a listener that reads the tasks gets the new ones, and can compare them with
    // `before`.
    for (const listener of this.listeners) listener(projectId, changed, before)
    return result
  }

  private tellTasks(projectId: string, before: Tasks, changed: Task[], removedIds: string[]): void {
    if (!changed.length && !removedIds.length) return
    const interested = this.interest.clientsOf(projectId)
    if (interested.length) this.backend.emit('tasks:changed', { upserted: changed, removedIds }, interested)
    // Full tasks went only to clients interested in the project. Summaries are sent without such a
    // list, so changes that don't show in a summary are left out.
    const upserted = changed.filter(task => {
      const former = before.get(task.id)
      return !former || !isDeepStrictEqual(toSummary(former), toSummary(task))
    })
    if (!upserted.length && !removedIds.length) return
    // Counted up only when a summary event is really sent, so the numbers have no gaps.
    const revision = (this.revisions.get(projectId) ?? 0) + 1
    this.revisions.set(projectId, revision)
    this.backend.emit('task-summary:changed', {
      projectId,
      epoch: this.epoch,
      revision,
      upserted: upserted.map(toSummary),
      removedIds,
    })
  }
  private tellParts(
    entries: readonly Entry[],
    removed: readonly { taskId: string; entryId: string }[],
    proposals: readonly [string, TaskSliceProposal][],
  ): void {
    // Gives one event per task: two new entries and a removal in one task, plus an entry in
    // another, make two events.
    for (const taskId of new Set([...entries, ...removed].map(item => item.taskId)))
      this.backend.emit('task-timeline:changed', {
        taskId,
        upserted: entries.filter(entry => entry.taskId === taskId),
        removedIds: removed.filter(item => item.taskId === taskId).map(({ entryId }) => entryId),
      })
    for (const [taskId, proposal] of proposals)
      this.backend.emit('task-slice-proposals:changed', { taskId, upserted: [proposal] })
  }
}
