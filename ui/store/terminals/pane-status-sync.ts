export interface PaneStatusSync {
  /** Never rejects: the next event or load brings what was missed. */
  refreshPaneStatuses: () => Promise<void>
  refreshPaneStatusesSoon: () => void
  /** Reads the statuses anew while something is done that changes them, and once more when it is done. */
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
