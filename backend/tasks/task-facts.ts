import { isDeepStrictEqual } from 'node:util'
import type { Task, TaskFacts } from '@shared/contract/task-records.ts'
import { isDoneStatus } from '@shared/tasks/workflow-rules.ts'
import { TASK_STATUSES } from './task-statuses.ts'

export const NO_FACTS: TaskFacts = {
  openBlockerIds: [],
  blocked: false,
  childTotal: 0,
  childDone: 0,
  childFailed: false,
}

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
  const result = new Map<string, Task>()
  for (const task of tasks.values()) {
    const own = children.get(task.id) ?? []
    const openBlockerIds = task.blockedBy.filter(id => !isDone(tasks.get(id)))
    const facts: TaskFacts = {
      openBlockerIds,
      blocked: openBlockerIds.length > 0,
      childTotal: own.length,
      childDone: own.filter(isDone).length,
      childFailed: own.some(({ workflow }) => workflow.state === 'error'),
    }
    result.set(task.id, isDeepStrictEqual(facts, task.facts) ? task : { ...task, facts })
  }
  return result
}
