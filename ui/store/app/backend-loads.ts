/**
 * What the features read from the backend once the projects are there: groups one after the other, the loads of a group
 * side by side. The same again for every new backend process.
 */
export type BackendLoads = readonly (readonly (() => Promise<unknown>)[])[]

/** Stops quietly when its answers are no longer wanted; one failure keeps no other load from running. */
export async function runBackendLoads(loads: BackendLoads, isCurrent: () => boolean): Promise<void> {
  const failures: unknown[] = []
  for (const group of loads) {
    const results = await Promise.allSettled(group.map(async load => isCurrent() && load()))
    if (!isCurrent()) return
    for (const result of results) if (result.status === 'rejected') failures.push(result.reason)
  }
  if (failures.length) throw new AggregateError(failures, 'Some backend data could not be recovered.')
}
