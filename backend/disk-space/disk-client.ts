import { TaskClient } from '../task-client.ts'
import type { DiskTasks } from './disk-tasks.ts'

/** The argument that makes our own program the process that looks through whole folders and deletes them. */
export const DISK_PROCESS = 'disk-process'

export const diskClient = new TaskClient<DiskTasks>(
  DISK_PROCESS,
  'Looking through the disk was interrupted. Try again.',
)
