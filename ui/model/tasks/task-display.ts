/*
 * Turns tasks and statuses into what boards and lists show: status dots, columns, search results
 * and short texts. Columns and tasks share one rule for the basic look, which a task's workflow
 * state can then override. The functions only read the tasks they are given.
 */
import type { Task, TaskStatus, TaskStatusRole } from '@shared/contract/task-records.ts'
import { formatTaskLabel } from '@shared/workspace/pane-binding-texts.ts'
import type { TasksState } from './state.ts'

export { formatTaskLabel }

/** Look of the status dot: one of the board's own looks, or a colour from the person's status palette. */
export interface TaskStatusDisplay {
  status: string
  attention: boolean
}
const OWN_LOOKS: Partial<Record<TaskStatusRole, string>> = {
  backlog: 'backlog',
  planned: 'planned',
  implementing: 'inProgress',
}
/**
 * The board's own look comes before the status's colour, so a colour set on a planned status has
 * no effect. An unknown status looks idle.
 */
const lookOf = (status: TaskStatus | undefined) =>
  (status && OWN_LOOKS[status.role]) ?? status?.colorKey ?? 'idle'

export function columnStatusFace(status: TaskStatus): TaskStatusDisplay {
  return { status: lookOf(status), attention: false }
}
export function taskStatusFace(
  { status: id, workflow: { state } }: Pick<Task, 'status' | 'workflow'>,
  statuses: readonly TaskStatus[],
): TaskStatusDisplay {
  const base = lookOf(statuses.find(status => status.id === id))
  if (state === 'error') return { status: 'failed', attention: false }
  if (state !== 'running' && state !== 'awaitingInput') return { status: base, attention: false }
  // A running task in an implementing column keeps "inProgress"; in other columns it shows
  // "running".
  return { status: base === 'inProgress' ? base : 'running', attention: state === 'awaitingInput' }
}

/** The form in which texts refer to the task. */
export const formatTaskRef = ({ number }: Pick<Task, 'number'>): string => `task#${number}`

/** Finds the task for a reference "project:number". */
export function findTaskByRef(
  { byProject }: Pick<TasksState, 'byProject'>,
  ref: string | undefined,
): Task | null {
  // Splits at the last colon, so a project id may contain colons itself: "a:b:12" means task 12 of
  // "a:b".
  const mark = ref?.lastIndexOf(':') ?? -1
  // An empty number, as in "web:", becomes 0 and is rejected below.
  const number = Number(ref?.slice(mark + 1))
  if (!ref || mark < 1 || !Number.isSafeInteger(number) || number < 1) return null
  const tasks = Object.values(byProject[ref.slice(0, mark)]?.byId ?? {})
  return tasks.find(task => task.number === number) ?? null
}

export interface TaskColumn {
  status: TaskStatus
  tasks: Task[]
}
export function groupTasksByStatus(tasks: readonly Task[], statuses: readonly TaskStatus[]): TaskColumn[] {
  const columns = new Map(statuses.map(status => [status.id, { status, tasks: [] as Task[] }]))
  // Tasks whose status isn't on the board appear in no column.
  for (const task of tasks) columns.get(task.status)?.tasks.push(task)
  // The task number breaks ties, so equal ranks keep a stable order.
  for (const column of columns.values()) column.tasks.sort((a, b) => a.rank - b.rank || a.number - b.number)
  return [...columns.values()]
}

export function filterTasksByQuery(tasks: readonly Task[], query: string): readonly Task[] {
  const wanted = query.trim().toLowerCase()
  return wanted ? tasks.filter(task => formatTaskLabel(task).toLowerCase().includes(wanted)) : tasks
}
export const topLevelTasks = (tasks: readonly Task[]): Task[] => tasks.filter(({ parentId }) => !parentId)

export const describeTask = (task: Task | null): string => (task ? `#${task.number} ${task.title}` : '')
