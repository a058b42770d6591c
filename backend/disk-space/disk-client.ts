import { availableParallelism } from 'node:os'
import { TaskClient } from '../task-client.ts'
import type { DiskTasks, MeasureTasks } from './disk-tasks.ts'

/** The argument that makes our own program the process that looks through whole folders and deletes them. */
export const DISK_PROCESS = 'disk-process'
/** The same for those that only measure. */
export const MEASURE_PROCESS = 'disk-measure-process'

const INTERRUPTED = 'Looking through the disk was interrupted. Try again.'
export const diskClient = new TaskClient<DiskTasks>(DISK_PROCESS, INTERRUPTED)
/** More than four slow down what else waits for the disk. */
const MOST = 4
const count = Math.min(MOST, Math.max(1, Math.floor(availableParallelism() / 2)))
export const measureClients = Array.from(
  { length: count },
  () => new TaskClient<MeasureTasks>(MEASURE_PROCESS, INTERRUPTED),
)
/** What measures outside of the projects, beside the others. */
export const [outsideClient] = measureClients as [TaskClient<MeasureTasks>]
