/** Commands and events of this area. */
export interface CommandsCommands {}

export interface CommandsEvents {}
