import type { Task } from '@shared/contract/task-records.ts'
import type { TaskPlace } from './task-changes.ts'

export const COLUMN_WIDTH = 288
export const RAIL_WIDTH = 56
export const COLUMN_GAP = 12

/** Finds the columns to collapse: empty ones, if the board is too narrow for all. */
export function findRails(counts: readonly number[], width: number): boolean[] {
  const gaps = COLUMN_GAP * Math.max(0, counts.length - 1)
  const needed = counts.reduce((sum, count) => sum + (count ? COLUMN_WIDTH : RAIL_WIDTH), gaps)
  let spare = width - needed
  return counts.map(count => {
    if (count) return false
    if (spare < COLUMN_WIDTH - RAIL_WIDTH) return true
    spare -= COLUMN_WIDTH - RAIL_WIDTH
    return false
  })
}

export type DropSide = 'before' | 'after'
/** The tasks above and below the place where a task was dropped; null if that is where it already was. */
export function resolveTaskDropPlacement(
  dragged: Task,
  status: string,
  columnTasks: readonly Task[],
  targetId: string | null,
  placement: DropSide,
): Required<TaskPlace> | null {
  if (targetId === dragged.id) return null
  const others = columnTasks.filter(({ id }) => id !== dragged.id)
  const target = others.findIndex(({ id }) => id === targetId)
  const index = target < 0 ? others.length : placement === 'before' ? target : target + 1
  if (dragged.status === status && columnTasks.findIndex(({ id }) => id === dragged.id) === index) return null
  return { status, afterTaskId: others[index - 1]?.id ?? null, beforeTaskId: others[index]?.id ?? null }
}

interface Place {
  column: number
  row: number
}
/** The card that an arrow key leads to; null if the key does nothing. */
export function nextBoardFocus(
  event: Pick<KeyboardEvent, 'key' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>,
  { column, row }: Place,
  counts: readonly number[],
): Place | null {
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return null
  const last = (counts[column] ?? 0) - 1
  const inColumn = (to: number) => (to === row || to < 0 || to > last ? null : { column, row: to })
  if (event.key === 'ArrowUp') return inColumn(row - 1)
  if (event.key === 'ArrowDown') return inColumn(row + 1)
  if (event.key === 'Home') return inColumn(0)
  if (event.key === 'End') return inColumn(last)
  const step = event.key === 'ArrowLeft' ? -1 : event.key === 'ArrowRight' ? 1 : 0
  if (!step) return null
  let next = column + step
  while (counts[next] === 0) next += step
  return counts[next] ? { column: next, row: Math.min(row, counts[next] - 1) } : null
}
