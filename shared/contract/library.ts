/** Commands and events of this area. */
export interface LibraryCommands {}

export interface LibraryEvents {}
