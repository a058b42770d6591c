/** Pull requests of the projects. */
export interface PullRequestStore {
  loadPullRequestSignals(): Promise<void>
  loadPullRequestAvailability(): Promise<void>
  loadPullRequestPollStatus(): Promise<void>
  reregisterPullRequestPanes(): Promise<void>
  reloadLoadedPullRequests(): Promise<void>
  forgetPullRequestProject(projectId: string): void
}

/**
 * The methods are no-ops: the async ones resolve without a value, and none reads or changes any
 * state. Each call returns a new object, so nothing is shared between callers.
 */
export function createPullRequestStore(): PullRequestStore {
  return {
    async loadPullRequestSignals() {},
    async loadPullRequestAvailability() {},
    async loadPullRequestPollStatus() {},
    async reregisterPullRequestPanes() {},
    async reloadLoadedPullRequests() {},
    forgetPullRequestProject() {},
  }
}
