/** Tasks of the projects. */
export interface TaskStoreSlice {
  reloadLoadedTasks(): Promise<void>
  refreshTaskSummaries(): Promise<void>
  forgetTaskProject(projectId: string): void
}

/**
 * The object has no state: both async methods resolve at once, and the third returns without
 * reading its argument.
 */
export function createTaskStoreSlice(): TaskStoreSlice {
  return {
    async reloadLoadedTasks() {},
    async refreshTaskSummaries() {},
    forgetTaskProject() {},
  }
}
