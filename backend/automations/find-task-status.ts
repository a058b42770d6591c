import type { TaskStatus } from '@shared/contract/task-records.ts'
import { TASK_STATUSES } from '../tasks/task-statuses.ts'

const plain = (text: string) => text.toLowerCase().replaceAll(/\s/g, '')
/** The column that a person names by its id or its label. */
export function findTaskStatus(text: string): TaskStatus | undefined {
  return TASK_STATUSES.find(({ id, label }) => [id, label].some(name => plain(name) === plain(text)))
}
