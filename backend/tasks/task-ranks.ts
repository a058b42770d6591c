import type { Task } from '@shared/contract/task-records.ts'

/**
 * Smallest distance between the ranks of two tasks. A new task gets a rank half-way between its neighbours, and below this
 * distance numbers aren't exact enough. The whole column is then numbered anew.
 */
const MIN_GAP = 1e-6

/** Column of a task, and its neighbours there. Without neighbours, the task comes last. */
interface Place {
  status: string
  beforeTaskId?: string | null
  afterTaskId?: string | null
}

/**
 * Returns the new ranks that bring a task to its place in a column. Usually only the task itself gets a new rank, but without
 * room between its neighbours the whole column does.
 */
export function placeTask(
  tasks: ReadonlyMap<string, Task>,
  taskId: string,
  place: Place,
): Map<string, number> {
  const others = [...tasks.values()].filter(({ id, status }) => status === place.status && id !== taskId)
  const column = others.toSorted((a, b) => a.rank - b.rank || a.number - b.number)
  const neighbour = (id: string | null | undefined) => column.findIndex(task => task.id === id)
  const above = neighbour(place.afterTaskId)
  const below = neighbour(place.beforeTaskId)
  // If other tasks were moved between the two neighbours meanwhile, the task is placed below them.
  const index = below >= 0 ? below : above >= 0 ? above + 1 : column.length
  const low = column[index - 1]?.rank
  const high = column[index]?.rank
  if (low === undefined) return new Map([[taskId, high === undefined ? 1 : high - 1]])
  if (high === undefined) return new Map([[taskId, Math.max(low, 0) + 1]])
  if (high - low > MIN_GAP) return new Map([[taskId, (low + high) / 2]])
  const order = column.map(({ id }) => id)
  return new Map(order.toSpliced(index, 0, taskId).map((id, position) => [id, position + 1]))
}
