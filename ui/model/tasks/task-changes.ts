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

/** Tasks are replaced, never changed: to watch each of their fields would make long boards slow. */
const whole = (task: Task): Task => markRaw(task)

/** What is told of a task says nothing yet of a move that is still on its way. */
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

/** In the first loaded project that has it. */
export function findTaskById(tasks: TasksState, taskId: string): Task | null {
  for (const project of Object.values(tasks.byProject)) {
    const task = project.byId[taskId]
    if (task) return task
  }
  return null
}
/** Only where the project's tasks are loaded: one alone would look like all of them. */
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
  /** The task below. */
  beforeTaskId?: string | null
  /** The task above. */
  afterTaskId?: string | null
}
/**
 * Shows the task where it was put until the function that this gives is called, which shows it as the backend tells it. A second
 * move takes the place of the first, whose answer is then no longer waited for.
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
