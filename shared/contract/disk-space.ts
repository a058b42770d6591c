/** Commands and events of this area. */
export interface DiskSpaceCommands {}

export interface DiskSpaceEvents {}
