import type { StoreArea } from '../app/store-area.ts'

/** Tasks, their boards and their timelines. */
export interface TasksOperations {}

export function createTasksArea(): StoreArea<TasksOperations> {
  return { operations: {} }
}
