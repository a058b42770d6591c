import type { Task, TaskTimelineAuthor } from '@shared/contract/task-records.ts'
import { isBegun, isDoneStatus } from '@shared/tasks/workflow-rules.ts'
import type { TaskEdit } from './task-records.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'

const reference = ({ id, number }: Task) => ({ id, number })

/** Tells if `wanted` can be reached from `start`, going from each task to those that `next` names. Used to refuse circles. */
function leadsTo(start: string, wanted: string, next: (id: string) => readonly string[]): boolean {
  const seen = new Set([start])
  // The loop also visits tasks that are added to the set while it runs.
  for (const id of seen) {
    if (id === wanted) return true
    for (const further of next(id)) seen.add(further)
  }
  return false
}

export function setBlockers(edit: TaskEdit, taskId: string, blockerIds: readonly string[]): void {
  const task = edit.get(taskId)
  const wanted = [...new Set(blockerIds)].filter(id => edit.tasks.has(id))
  const added = wanted.filter(id => !task.blockedBy.includes(id)).map(id => edit.get(id))
  const removed = task.blockedBy
    .filter(id => !wanted.includes(id) && edit.tasks.has(id))
    .map(id => edit.get(id))
  if (!added.length && !removed.length) return
  for (const blocker of added)
    if (leadsTo(blocker.id, taskId, id => edit.tasks.get(id)?.blockedBy ?? []))
      throw new Error(`#${blocker.number} waits for this task itself, so both would wait for ever.`)
  edit.update(taskId, { blockedBy: wanted })
  edit.event(taskId, 'user', {
    kind: 'relationChanged',
    relation: 'blockedBy',
    added: added.map(reference),
    removed: removed.map(reference),
  })
  for (const [blockers, key] of [
    [added, 'added'],
    [removed, 'removed'],
  ] as const)
    for (const blocker of blockers)
      edit.event(blocker.id, 'user', {
        kind: 'relationChanged',
        relation: 'blocks',
        added: [],
        removed: [],
        [key]: [reference(task)],
      })
}

export function setParent(
  edit: TaskEdit,
  taskId: string,
  parentId: string | null,
  author: TaskTimelineAuthor = 'user',
): void {
  const task = edit.get(taskId)
  if (task.parentId === parentId) return
  const parent = parentId ? edit.get(parentId) : null
  const former = task.parentId ? edit.tasks.get(task.parentId) : undefined
  const parentsOf = (id: string) => {
    const above = edit.tasks.get(id)?.parentId
    return above ? [above] : []
  }
  if (parent && leadsTo(parent.id, taskId, parentsOf))
    throw new Error(`#${parent.number} is a part of this task, so it can't be its parent.`)
  keepPlaces(edit, () => edit.update(taskId, { parentId }))
  rejoinWhole(edit, edit.get(taskId))
  rejoinParts(edit, taskId)
  edit.event(taskId, author, {
    kind: 'relationChanged',
    relation: 'parent',
    added: parent ? [reference(parent)] : [],
    removed: former ? [reference(former)] : [],
  })
  if (parent)
    edit.event(parent.id, author, {
      kind: 'relationChanged',
      relation: 'child',
      added: [reference(task)],
      removed: [],
    })
  if (former)
    edit.event(former.id, author, {
      kind: 'relationChanged',
      relation: 'child',
      added: [],
      removed: [reference(task)],
    })
}

export function withDescendants(tasks: ReadonlyMap<string, Task>, taskId: string): string[] {
  const found = new Set([taskId])
  for (const id of found) for (const task of tasks.values()) if (task.parentId === id) found.add(task.id)
  return [...found]
}
export const isOpen = ({ status }: Task): boolean => !isDoneStatus(TASK_STATUSES, status)

/**
 * Tells if a task is a part of a split task, and merged together with it. Once the split task is completed or deleted, nothing would
 * merge the part any more, so from then on it is a task of its own.
 */
export function isPart(tasks: ReadonlyMap<string, Task>, { parentId, slice }: Task): boolean {
  const whole = slice && parentId ? tasks.get(parentId) : undefined
  return !!whole?.workflow.acceptedProposalId && isOpen(whole)
}

/**
 * Returns the task whose merge will include the work of this one. That is the topmost of its parents, as long as all in between
 * are open. A completed task merges nothing more, so sub-tasks that continue after it are merged on their own.
 */
export function wholeOf(tasks: ReadonlyMap<string, Task>, task: Task): Task {
  const seen = new Set<string>()
  let current = task
  while (!seen.has(current.id)) {
    seen.add(current.id)
    const above = current.parentId ? tasks.get(current.parentId) : undefined
    if (!above || !isOpen(above)) break
    current = above
  }
  return current
}
/** Returns the task whose folder this one uses. That is the task itself, or its nearest parent that has a folder. */
function findPlaced(tasks: ReadonlyMap<string, Task>, task: Task): Task | null {
  const seen = new Set<string>()
  let current: Task | undefined = task
  while (current && !seen.has(current.id)) {
    if (current.envId) return current
    seen.add(current.id)
    current = current.parentId ? tasks.get(current.parentId) : undefined
  }
  return null
}
export const nearestEnv = (tasks: ReadonlyMap<string, Task>, task: Task): string | null =>
  findPlaced(tasks, task)?.envId ?? null

/**
 * Gives a worktree to another task if its owner was completed. Sub-tasks work in a parent's worktree, which is merged when the
 * parent is completed. If some of them still have work to do, the worktree goes to the task with which they will be merged.
 */
export function takeOverWorktree(edit: TaskEdit, part: Task): void {
  const placed = findPlaced(edit.tasks, part)
  if (!placed?.envId?.startsWith('wt:') || isOpen(placed)) return
  const whole = wholeOf(edit.tasks, part)
  if (!whole.envId && findPlaced(edit.tasks, whole) === placed) edit.update(whole.id, { envId: placed.envId })
}
/**
 * Makes a change that affects the parents of tasks, for example by moving them. Sub-tasks whose work has begun keep their
 * worktree.
 */
export function keepPlaces(edit: TaskEdit, change: () => void): void {
  const places = [...edit.tasks.values()]
    .filter(task => task.parentId && !task.envId && isBegun(task))
    .map(task => [task.id, nearestEnv(edit.tasks, task)] as const)
  change()
  for (const [id, envId] of places) {
    const task = edit.tasks.get(id)
    // A part is merged with its split task, so it also changes to that task's new folder.
    if (!task || isPart(edit.tasks, task)) continue
    // The change itself has given this task another folder, so nothing has to be kept.
    if (task.envId || !envId?.startsWith('wt:') || nearestEnv(edit.tasks, task) === envId) continue
    edit.update(id, { envId })
    // Sub-tasks of this task may have been given the worktree earlier in this loop. They use it through this task now.
    rejoinParts(edit, id)
  }
}
/** Removes the worktree from a sub-task if its parent uses the same one. The sub-task then has it through the parent. */
function rejoinWhole(edit: TaskEdit, part: Task): void {
  const above = part.parentId ? edit.tasks.get(part.parentId) : undefined
  if (above && isOpen(above) && part.envId?.startsWith('wt:'))
    if (nearestEnv(edit.tasks, above) === part.envId) edit.update(part.id, { envId: null })
}
export function rejoinParts(edit: TaskEdit, taskId: string): void {
  const [, ...parts] = withDescendants(edit.tasks, taskId)
  for (const id of parts) rejoinWhole(edit, edit.get(id))
}

export function setRelations(
  edit: TaskEdit,
  taskId: string,
  { blockerIds, parentId }: { blockerIds?: readonly string[]; parentId?: string | null },
): void {
  if (parentId !== undefined) setParent(edit, taskId, parentId)
  if (blockerIds) setBlockers(edit, taskId, blockerIds)
}
