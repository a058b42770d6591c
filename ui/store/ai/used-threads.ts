/**
 * Holds up to 20 ids, the most recent first and without duplicates.
 */
export let usedThreadPanes: readonly string[] = []
export function noteThreadUse(paneId: string): void {
  usedThreadPanes = [paneId, ...usedThreadPanes.filter(id => id !== paneId)].slice(0, 20)
}
