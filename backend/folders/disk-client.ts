import { availableParallelism } from 'node:os'
import { TaskClient } from '../task-client.ts'
import type { DiskTasks, MeasureTasks } from '../disk-space/disk-tasks.ts'

/** Command-line argument that starts the backend's program as the process that examines and deletes folders. */
export const DISK_PROCESS = 'disk-process'
export const MEASURE_PROCESS = 'disk-measure-process'

const INTERRUPTED = 'Looking through the disk was interrupted. Try again.'
export const diskClient = new TaskClient<DiskTasks>(DISK_PROCESS, INTERRUPTED)
/** How many processes measure folders at the same time. With more, other programs would have to wait too long for the disk. */
const MOST = 4
const count = Math.min(MOST, Math.max(1, Math.floor(availableParallelism() / 2)))
export const measureClients = Array.from(
  { length: count },
  () => new TaskClient<MeasureTasks>(MEASURE_PROCESS, INTERRUPTED),
)
export const [outsideClient] = measureClients as [TaskClient<MeasureTasks>]
