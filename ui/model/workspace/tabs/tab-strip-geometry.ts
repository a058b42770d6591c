export interface TabSpan {
  id: string
  start: number
  end: number
}

/** Index at which a tab dropped at this position is inserted. */
export function insertionIndexAt(position: number, tabs: readonly TabSpan[]): number {
  return tabs.filter(({ start, end }) => (start + end) / 2 < position).length
}
/** Position of the line that marks an insertion index. */
export function insertionOffset(index: number, tabs: readonly TabSpan[]): number {
  if (!tabs.length) return 0
  if (index <= 0) return tabs[0]!.start
  if (index >= tabs.length) return tabs.at(-1)!.end
  return (tabs[index - 1]!.end + tabs[index]!.start) / 2
}
/** The tab at a position. Positions near a tab's ends mean the gap between two tabs instead. */
export function tabHitAt(position: number, tabs: readonly TabSpan[]): string | null {
  const hit = tabs.find(({ start, end }) => {
    const edge = Math.min(8, (end - start) / 4)
    return position >= start + edge && position <= end - edge
  })
  return hit?.id ?? null
}
/** Converts an insertion index to a place beside a tab; null without tabs. */
export function insertionTarget(
  index: number,
  tabIds: readonly string[],
): { targetTabId: string; placement: 'before' | 'after' } | null {
  if (!tabIds.length) return null
  return index >= tabIds.length
    ? { targetTabId: tabIds.at(-1)!, placement: 'after' }
    : { targetTabId: tabIds[Math.max(0, index)]!, placement: 'before' }
}
/** Whether moving the tab to this index would change nothing. */
export function isSamePlace(index: number, tabId: string, tabIds: readonly string[]): boolean {
  const from = tabIds.indexOf(tabId)
  return index === from || index === from + 1
}
