import { isDeepStrictEqual } from 'node:util'
import type { Task, TaskFacts } from '@shared/contract/task-records.ts'
import { isDoneStatus, isRestStatus } from '@shared/tasks/workflow-rules.ts'
import { isPart } from './task-relations.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'

export const NO_FACTS: TaskFacts = {
  openBlockerIds: [],
  blocked: false,
  childTotal: 0,
  childDone: 0,
  childFailed: false,
  isPart: false,
}

/**
 * Tells if a part of a split task was stopped before it was done. Its half-finished files are in the folder that all parts share.
 */
const isHalfDone = ({ slice, status, workflow }: Task): boolean =>
  !!slice &&
  workflow.state === 'stopped' &&
  workflow.threads.implementation.length > 0 &&
  !isDoneStatus(TASK_STATUSES, status)

/**
 * Adds to each task what follows from others, for example if something blocks it. A task without a change stays the same object.
 */
export function withFacts(tasks: ReadonlyMap<string, Task>): Map<string, Task> {
  const isDone = (task: Task | undefined) => !task || isDoneStatus(TASK_STATUSES, task.status)
  const children = new Map<string, Task[]>()
  for (const task of tasks.values()) {
    if (!task.parentId) continue
    const siblings = children.get(task.parentId)
    if (siblings) siblings.push(task)
    else children.set(task.parentId, [task])
  }
  /** Returns the tasks that block a part of a split task, in addition to those in `blockedBy`. */
  function findHolders({ parentId, slice, workflow }: Task): string[] {
    const whole = slice && parentId ? tasks.get(parentId) : undefined
    if (!whole) return []
    // The parts can't start while the whole task is in a column where nothing is implemented.
    if (isRestStatus(TASK_STATUSES, whole.status)) return [whole.id]
    if (workflow.threads.implementation.length) return []
    return children.get(whole.id)!.flatMap(part => (isHalfDone(part) ? part.id : []))
  }
  const result = new Map<string, Task>()
  for (const task of tasks.values()) {
    const own = children.get(task.id) ?? []
    const blockers = task.blockedBy.filter(id => !isDone(tasks.get(id)))
    const openBlockerIds = [...new Set([...blockers, ...findHolders(task)])]
    const facts: TaskFacts = {
      openBlockerIds,
      blocked: openBlockerIds.length > 0,
      childTotal: own.length,
      childDone: own.filter(isDone).length,
      childFailed: own.some(({ workflow }) => workflow.state === 'error'),
      isPart: isPart(tasks, task),
    }
    result.set(task.id, isDeepStrictEqual(facts, task.facts) ? task : { ...task, facts })
  }
  return result
}
