/*
 * Builds a link to a task from its database row. A deleted task, which has a batch, counts as
 * missing.
 */
import type { Database } from '../storage/database.ts'

export function linkToTask({ sql }: Database, taskId: string): { kind: 'task'; taskId: string } {
  const found = sql
    .prepare('SELECT project AS projectId, number AS taskNumber FROM task WHERE id = ? AND batch IS NULL')
    .get(taskId)
  if (!found) throw new Error('This task no longer exists.')
  return { kind: 'task', taskId, ...found }
}
