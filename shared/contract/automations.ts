/** Commands and events of this area. */
export interface AutomationsCommands {}

export interface AutomationsEvents {}
