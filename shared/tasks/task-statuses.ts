/*
 * Defines the board's columns in order, from the backlog to done.
 */
import type { TaskStatus } from '../contract/task-records.ts'

/**
 * The rules find a column's meaning by its role, and a lookup by role takes the first match, so
 * roles should stay unique.
 */
export const TASK_STATUSES: readonly TaskStatus[] = [
  { id: 'backlog', label: 'Backlog', role: 'backlog', colorKey: 'idle' },
  { id: 'todo', label: 'Todo', role: 'todo', colorKey: 'idle' },
  { id: 'planned', label: 'Planned', role: 'planned', colorKey: 'idle' },
  { id: 'implementing', label: 'Implementing', role: 'implementing', colorKey: 'running' },
  { id: 'aiReviewing', label: 'AI reviewing', role: 'aiReviewing', colorKey: 'running' },
  { id: 'humanReview', label: 'Human review', role: 'humanReview', colorKey: 'stopped' },
  { id: 'done', label: 'Done', role: 'done', colorKey: 'succeeded' },
]
/**
 * Taken by position, so reordering the list changes it.
 */
export const FIRST_STATUS = TASK_STATUSES[0]!.id
