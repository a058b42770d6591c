/** Commands and events of this area. */
export interface TasksCommands {}

export interface TasksEvents {}
