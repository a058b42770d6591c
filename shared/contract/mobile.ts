/** Commands and events of this area. */
export interface MobileCommands {}

export interface MobileEvents {}
