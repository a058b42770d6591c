import { sameList } from '../../app/lists.ts'

/**
 * The tabs whose panes stay mounted: the active one last, and before it the others in the order in which they were last active.
 * Returns the same list if nothing changed.
 */
export function computeMountedTabIds(
  tabIds: readonly string[],
  previous: readonly string[],
  activeTabId: string,
  inactiveBudget: number,
): readonly string[] {
  const known = new Set(tabIds)
  const others = [...new Set(previous.toReversed())].filter(id => id !== activeTabId && known.has(id))
  const mounted = others.slice(0, inactiveBudget).toReversed()
  if (known.has(activeTabId)) mounted.push(activeTabId)
  return sameList(mounted, previous) ? previous : mounted
}
