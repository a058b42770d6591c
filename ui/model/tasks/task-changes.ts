import type {
  Task,
  TaskChangeSet,
  TaskReviewRecord,
  TaskSliceProposal,
  TaskTimelineEntry,
} from '@shared/contract/task-records.ts'
import { markRaw } from 'vue'
import type { TasksState } from './state.ts'

const byId = <T extends { id: string }>(list: readonly T[]) =>
  Object.fromEntries(list.map(item => [item.id, item] as const))

/** Tasks are immutable. `markRaw` keeps Vue from making each field reactive, which would slow down long boards. */
const whole = (task: Task): Task => markRaw(task)

/** Keeps a pending move in place when the backend sends the task again, because the answer to the move is still missing. */
function withMove(tasks: TasksState, task: Task): Task {
  const move = tasks.moves[task.id]
  if (!move) return whole(task)
  move.known = whole(task)
  return whole({ ...task, status: move.status, rank: move.rank })
}

export function setProjectTasks(tasks: TasksState, projectId: string, list: readonly Task[]): void {
  tasks.byProject[projectId] = { byId: byId(list.map(task => withMove(tasks, task))), loaded: true }
}
export function setTaskTimeline(
  tasks: TasksState,
  taskId: string,
  entries: TaskTimelineEntry[],
  reviews?: TaskReviewRecord[],
): void {
  tasks.timelines[taskId] = { entries, loaded: true, ...(reviews && { reviews }) }
}
export function setTaskProposals(
  tasks: TasksState,
  taskId: string,
  list: readonly TaskSliceProposal[],
): void {
  tasks.proposals[taskId] = { byId: byId(list), loaded: true }
}
export function applyTaskProposalUpserts(
  tasks: TasksState,
  { taskId, upserted }: { taskId: string; upserted: readonly TaskSliceProposal[] },
): void {
  const known = tasks.proposals[taskId]
  if (known?.loaded) Object.assign(known.byId, byId(upserted))
}

export function findTaskById(tasks: TasksState, taskId: string): Task | null {
  for (const project of Object.values(tasks.byProject)) {
    const task = project.byId[taskId]
    if (task) return task
  }
  return null
}
/** Updates or adds a task. If its project's tasks aren't loaded, nothing is done: one task would look like the whole list. */
export function upsertLoadedTask(tasks: TasksState, task: Task): void {
  const project = tasks.byProject[task.projectId]
  if (project?.loaded) project.byId[task.id] = withMove(tasks, task)
}
export function removeLoadedTask(tasks: TasksState, taskId: string): void {
  for (const project of Object.values(tasks.byProject)) delete project.byId[taskId]
  delete tasks.moves[taskId]
  delete tasks.timelines[taskId]
  delete tasks.proposals[taskId]
}
export function applyTaskChanges(tasks: TasksState, { upserted, removedIds }: TaskChangeSet): void {
  for (const task of upserted) upsertLoadedTask(tasks, task)
  for (const id of removedIds) removeLoadedTask(tasks, id)
}
export function applyTaskTimelineChanges(
  tasks: TasksState,
  { taskId, upserted, removedIds }: TaskChangeSet<TaskTimelineEntry> & { taskId: string },
): void {
  const timeline = tasks.timelines[taskId]
  if (!timeline?.loaded) return
  const changed = new Map(upserted.map(entry => [entry.id, entry]))
  const kept = timeline.entries
    .filter(({ id }) => !removedIds.includes(id))
    .map(entry => changed.get(entry.id) ?? entry)
  const known = new Set([...timeline.entries.map(({ id }) => id), ...removedIds])
  const added = upserted.filter(({ id }) => !known.has(id))
  timeline.entries = [...kept, ...added].toSorted((a, b) => a.createdAt - b.createdAt)
}
export function forgetProjectTasks(tasks: TasksState, projectId: string): void {
  if (tasks.summaries) delete tasks.summaries[projectId]
  for (const taskId of Object.keys(tasks.byProject[projectId]?.byId ?? {})) {
    delete tasks.timelines[taskId]
    delete tasks.proposals[taskId]
  }
  delete tasks.byProject[projectId]
}

export interface TaskPlace {
  status: string
  /** The next task in the column. */
  beforeTaskId?: string | null
  /** The previous task in the column. */
  afterTaskId?: string | null
}
/**
 * Moves the task at once. The returned function ends the optimistic state and shows the task as the backend last sent it. After a
 * second move, the function of the first does nothing.
 */
export function moveTaskOptimistically(
  tasks: TasksState,
  taskId: string,
  { status, beforeTaskId, afterTaskId }: TaskPlace,
): (() => void) | null {
  const project = Object.values(tasks.byProject).find(known => known.byId[taskId])
  if (!project) return null
  const rankOf = (id: string | null | undefined) => (id ? project.byId[id]?.rank : undefined)
  const [above, below] = [rankOf(afterTaskId), rankOf(beforeTaskId)]
  const last = () =>
    Object.values(project.byId).reduce(
      (highest, task) =>
        task.status === status && task.id !== taskId ? Math.max(highest, task.rank) : highest,
      0,
    )
  const rank =
    above !== undefined && below !== undefined
      ? (above + below) / 2
      : above !== undefined
        ? above + 1
        : below !== undefined
          ? below - 1
          : last() + 1
  const shown = project.byId[taskId]!
  const move = markRaw({ status, rank, known: tasks.moves[taskId]?.known ?? shown })
  tasks.moves[taskId] = move
  project.byId[taskId] = whole({ ...shown, status, rank })
  return () => {
    if (tasks.moves[taskId] !== move) return
    delete tasks.moves[taskId]
    if (findTaskById(tasks, taskId)) upsertLoadedTask(tasks, move.known)
  }
}
