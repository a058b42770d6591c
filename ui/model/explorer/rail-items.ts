/**
 * Lists the rail's items in a fixed order, and leaves out `ci` and `cd` when `pipelinesRail` is
 * off.
 */
export const RAIL_ITEMS = [
  { id: 'inbox', label: 'Inbox' },
  { id: 'ai', label: 'Orvo AI' },
  { id: 'search', label: 'Search' },
  { id: 'gettingStarted', label: 'Getting started' },
  { id: 'ci', label: 'Builds' },
  { id: 'cd', label: 'Deployments' },
] as const
export type RailItem = (typeof RAIL_ITEMS)[number]

export function availableRailItems({ pipelinesRail }: { pipelinesRail: boolean }): RailItem[] {
  return RAIL_ITEMS.filter(({ id }) => pipelinesRail || (id !== 'ci' && id !== 'cd'))
}
