/** Commands and events of this area. */
export interface GitCommands {}

export interface GitEvents {}
