export interface BackendLoadContext {
  /** "fresh-session" when only the connection to a backend that lived on is new. */
  reason: 'start' | 'restart' | 'fresh-session'
  /** False once the answers are no longer wanted. */
  isCurrent: () => boolean
}
export type BackendLoad = (context: BackendLoadContext) => unknown
/**
 * Every start and every recovery goes through them in this order: `declare` tells the backend what the page wants to
 * hear and have watched; the app data comes next; then `load` reads what features keep, `refresh` what is open.
 */
export type LoadStage = 'declare' | 'load' | 'refresh'

/**
 * Runs the stages one after the other, the loads of a stage side by side. It stops quietly when its answers are no
 * longer wanted; one failure keeps no other load from running.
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
