/**
 * Both interfaces are empty, so inbox adds no command or event names.
 */
export interface InboxCommands {}

export interface InboxEvents {}
