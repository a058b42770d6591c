/** Commands and events of this area. */
export interface AiUsageCommands {}

export interface AiUsageEvents {}
