/**
 * Declares no commands or events, so `keyof` either interface is `never`.
 */
export interface CommandsCommands {}

export interface CommandsEvents {}
