export interface BackendLoadContext {
  /** "fresh-session" if only the connection is new and the backend wasn't restarted. */
  reason: 'start' | 'restart' | 'fresh-session'
  isCurrent: () => boolean
}
export type BackendLoad = (context: BackendLoadContext) => unknown
/**
 * Stages of loading at startup and after a reconnection, in this order: `declare` subscribes to events and watches; then the app
 * data is loaded; `load` reads the data of features, `refresh` that of open panes.
 */
export type LoadStage = 'declare' | 'load' | 'refresh'

/**
 * Runs the stages in order, and the loads of a stage in parallel. A failed load doesn't stop the others. Stops without an error
 * when the results are no longer needed.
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
