import type { Task } from '@shared/contract/task-records.ts'
import type { TasksById } from './task-relations.ts'

/** Position of a slice in its plan, such as "Slice 2/5". */
export function sliceBadgeLabel({ slice, parentId }: Task, tasks: TasksById): string | null {
  if (!slice) return null
  const siblings = Object.values(tasks).filter(
    task => task.parentId === parentId && task.slice?.proposalId === slice.proposalId,
  )
  const place = slice.order + 1
  return `Slice ${place}/${Math.max(siblings.length, place)}`
}
