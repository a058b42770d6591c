/** Commands and events of this area. */
export interface InboxCommands {}

export interface InboxEvents {}
