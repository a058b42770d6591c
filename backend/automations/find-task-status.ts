import type { TaskStatus } from '@shared/contract/task-records.ts'
import { findStatusByName } from '@shared/tasks/workflow-rules.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'

export const findTaskStatus = (text: string): TaskStatus | undefined => findStatusByName(TASK_STATUSES, text)
