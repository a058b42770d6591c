/** Where a tab begins and ends along its strip. */
export interface TabSpan {
  id: string
  start: number
  end: number
}

/** How many tabs stand before the position. */
export function insertionIndexAt(position: number, tabs: readonly TabSpan[]): number {
  return tabs.filter(({ start, end }) => (start + end) / 2 < position).length
}
/** Where to draw the line for an index. */
export function insertionOffset(index: number, tabs: readonly TabSpan[]): number {
  if (!tabs.length) return 0
  if (index <= 0) return tabs[0]!.start
  if (index >= tabs.length) return tabs.at(-1)!.end
  return (tabs[index - 1]!.end + tabs[index]!.start) / 2
}
/** The tab at the position; near its ends one means the place between two tabs. */
export function tabHitAt(position: number, tabs: readonly TabSpan[]): string | null {
  const hit = tabs.find(({ start, end }) => {
    const edge = Math.min(8, (end - start) / 4)
    return position >= start + edge && position <= end - edge
  })
  return hit?.id ?? null
}
/** An index as a place beside a tab; null when there is none. */
export function insertionTarget(
  index: number,
  tabIds: readonly string[],
): { targetTabId: string; placement: 'before' | 'after' } | null {
  if (!tabIds.length) return null
  return index >= tabIds.length
    ? { targetTabId: tabIds.at(-1)!, placement: 'after' }
    : { targetTabId: tabIds[Math.max(0, index)]!, placement: 'before' }
}
/** Putting a tab before or behind itself changes nothing. */
export function isSamePlace(index: number, tabId: string, tabIds: readonly string[]): boolean {
  const from = tabIds.indexOf(tabId)
  return index === from || index === from + 1
}
