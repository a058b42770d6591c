/** Commands and events of this area. */
export interface AiCommands {}

export interface AiEvents {}
