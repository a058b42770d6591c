/** Commands and events of this area. */
export interface PullRequestsCommands {}

export interface PullRequestsEvents {}
