export interface PaneStatusSync {
  /** Reloads the statuses of all terminals, scripts and threads. Never rejects, because the next event or load corrects them. */
  refreshPaneStatuses: () => Promise<void>
  refreshPaneStatusesSoon: () => void
  /** Runs an action that changes statuses. They are loaded again during the action and after it. */
  syncPaneStatusesAround: <T>(action: () => Promise<T>, options?: { enabled?: boolean }) => Promise<T>
}

export function createPaneStatusSync({
  loadPaneStatuses,
}: {
  loadPaneStatuses?: () => Promise<void>
}): PaneStatusSync {
  const refreshPaneStatuses = async () => loadPaneStatuses?.().catch(() => {})
  return {
    refreshPaneStatuses,
    refreshPaneStatusesSoon: () => void refreshPaneStatuses(),
    async syncPaneStatusesAround(action, { enabled = true } = {}) {
      if (!enabled || !loadPaneStatuses) return action()
      const done = action()
      const during = refreshPaneStatuses()
      try {
        return await done
      } finally {
        await during
        await refreshPaneStatuses()
      }
    },
  }
}
