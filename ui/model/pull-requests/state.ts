/** Pull requests and their reviews. */
export interface PullRequestsAreaState {}

export function defaultPullRequestsAreaState(): PullRequestsAreaState {
  return {}
}
