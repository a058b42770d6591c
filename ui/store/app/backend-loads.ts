export interface BackendLoadContext {
  /** Why the data is loaded. "fresh-session" means that only the connection is new, and the backend wasn't restarted. */
  reason: 'start' | 'restart' | 'fresh-session'
  isCurrent: () => boolean
}
export type BackendLoad = (context: BackendLoadContext) => unknown
/**
 * The stages in which data is loaded, at startup and after a reconnection. First, `declare` subscribes to events. Then the
 * projects and other app data are loaded. After that, `load` reads the data of features, and `refresh` that of open panes.
 */
export type LoadStage = 'declare' | 'load' | 'refresh'

/**
 * Runs the stages one after another. All loads of a stage run at the same time, and a failed one doesn't stop the others. Stops
 * without an error when the data is no longer needed.
 */
export async function runBackendLoads(
  stages: readonly (readonly BackendLoad[])[],
  context: BackendLoadContext,
): Promise<void> {
  const failures: unknown[] = []
  for (const stage of stages) {
    const results = await Promise.allSettled(
      stage.map(async load => {
        if (context.isCurrent()) await load(context)
      }),
    )
    if (!context.isCurrent()) return
    for (const result of results) if (result.status === 'rejected') failures.push(result.reason)
  }
  if (failures.length) throw new AggregateError(failures, 'Some backend data could not be recovered.')
}
