import type { Task, TaskStatus } from '@shared/contract/task-records.ts'
import { isBegun, isDoneStatus, roleOfStatus } from '@shared/tasks/workflow-rules.ts'

export type TasksById = Readonly<Record<string, Task>>
const byNumber = (a: Task, b: Task) => a.number - b.number

export function parentTaskOf(task: Task, tasks: TasksById): Task | null {
  return (task.parentId && tasks[task.parentId]) || null
}
export function childTasksOf(task: Task, tasks: TasksById): Task[] {
  return Object.values(tasks)
    .filter(({ parentId }) => parentId === task.id)
    .toSorted(byNumber)
}
export function taskBlockers(task: Task, tasks: TasksById): Task[] {
  return task.blockedBy.flatMap(id => tasks[id] ?? [])
}
export function tasksBlockedBy(task: Task, tasks: TasksById): Task[] {
  return Object.values(tasks)
    .filter(({ blockedBy }) => blockedBy.includes(task.id))
    .toSorted(byNumber)
}

/** The task whose environment is used: the task itself, or its nearest ancestor with one. Null if an ancestor isn't loaded. */
export function placedTaskOf(task: Task, tasks: TasksById): Task | null {
  const seen = new Set<string>()
  let current: Task | null = task
  while (current && !current.envId && current.parentId && !seen.has(current.id)) {
    seen.add(current.id)
    current = parentTaskOf(current, tasks)
  }
  return current
}

/** Whether a task needs no more work: it is done, or all of its sub-tasks are and the task itself isn't in progress. */
export function isTaskOver({ facts, status }: Task, statuses: readonly TaskStatus[]): boolean {
  const isHeading = facts.childTotal > 0 && facts.childDone === facts.childTotal
  const isWorkedOn = ['implementing', 'aiReviewing', 'humanReview'].includes(
    roleOfStatus(statuses, status) ?? '',
  )
  return isDoneStatus(statuses, status) || (isHeading && !isWorkedOn)
}

/** Returns other open tasks with work in the same worktree, which a merge would include. Sub-tasks of this task are left out. */
export function tasksBeside(task: Task, tasks: TasksById, statuses: readonly TaskStatus[]): Task[] {
  const envId = placedTaskOf(task, tasks)?.envId
  if (!envId?.startsWith('wt:')) return []
  const below = tasksBelow(task, tasks)
  return others(task, tasks, below).filter(
    one => !isDoneStatus(statuses, one.status) && isBegun(one) && placedTaskOf(one, tasks)?.envId === envId,
  )
}

/** Text about an environment that belongs to a parent task; null for the task's own. */
export function describeSharedPlace(
  task: Task,
  { envId, id, number, status }: Task,
  statuses: readonly TaskStatus[],
): string | null {
  if (!envId || id === task.id) return null
  if (!envId.startsWith('wt:')) return `Same as #${number}`
  return `Worktree of #${number}${isDoneStatus(statuses, status) ? '' : ', and merged with it'}`
}

/** The ids of all tasks that are found by calling `next` again and again, without the task itself. */
function reach(task: Task, next: (task: Task) => readonly Task[]): Set<string> {
  const found = new Set(next(task))
  for (const one of found) for (const further of next(one)) if (further !== task) found.add(further)
  return new Set([...found].map(({ id }) => id))
}
/** Ids of all direct and indirect sub-tasks. */
export const tasksBelow = (task: Task, tasks: TasksById): Set<string> =>
  reach(task, one => childTasksOf(one, tasks))
function others(task: Task, tasks: TasksById, without: ReadonlySet<string>): Task[] {
  return Object.values(tasks)
    .filter(({ id }) => id !== task.id && !without.has(id))
    .toSorted(byNumber)
}
/**
 * Tasks that may block this one. Ancestors and tasks that already wait for it are excluded, because both tasks would wait
 * forever.
 */
export function blockerCandidates(task: Task, tasks: TasksById): Task[] {
  const above = reach(task, one => [parentTaskOf(one, tasks) ?? []].flat())
  const waiting = reach(task, one => tasksBlockedBy(one, tasks))
  return others(task, tasks, new Set([...above, ...waiting]))
}
export function parentCandidates(task: Task, tasks: TasksById): Task[] {
  return others(task, tasks, tasksBelow(task, tasks))
}

export function hasTaskRelations({ facts, parentId, slice }: Task): boolean {
  return facts.blocked || facts.childTotal > 0 || !!parentId || !!slice
}
export interface ChildProgress {
  done: number
  total: number
  failedNumber: number | null
}
export function taskChildProgress(task: Task, tasks: TasksById): ChildProgress {
  const { childDone: done, childTotal: total, childFailed } = task.facts
  const failed = childFailed && childTasksOf(task, tasks).find(({ workflow }) => workflow.state === 'error')
  return { done, total, failedNumber: failed ? failed.number : null }
}
