/** Commands and events of this area. */
export interface AgentsCommands {}

export interface AgentsEvents {}
