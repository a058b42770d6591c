import { defaultForgeReposState, type ForgeReposState } from '../forges/state.ts'

/** Pull requests and their reviews. */
export interface PullRequestsAreaState {
  pullRequests: ForgeReposState
}

export function defaultPullRequestsAreaState(): PullRequestsAreaState {
  return { pullRequests: { ...defaultForgeReposState() } }
}
