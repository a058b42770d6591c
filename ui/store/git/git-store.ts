/**
 * Defines the contract of a store for project git data and a factory for it. The factory's methods
 * touch no state and ignore their arguments: the async ones resolve at once, and forgetGitProject
 * returns without effect.
 */
export interface GitRefreshOptions {
  force?: boolean
  withWorktree?: boolean
}

/** The git repositories of the projects. */
export interface GitStore {
  loadGitRepositories(): Promise<void>
  loadGitHubAuthStatus(): Promise<void>
  refreshActiveGitResources(): Promise<void>
  refreshGitProject(projectId: string, options?: GitRefreshOptions): Promise<void>
  refreshGitStatusAfterMutation(projectId: string, options?: GitRefreshOptions): Promise<void>
  forgetGitProject(projectId: string): void
}

export function createGitStore(): GitStore {
  return {
    async loadGitRepositories() {},
    async loadGitHubAuthStatus() {},
    async refreshActiveGitResources() {},
    async refreshGitProject() {},
    async refreshGitStatusAfterMutation() {},
    forgetGitProject() {},
  }
}
