/** Tasks, their boards and their timelines. */
export interface TasksAreaState {}

export function defaultTasksAreaState(): TasksAreaState {
  return {}
}
