/** The buttons of the rail that a person can hide. */
export const RAIL_ITEMS: readonly { id: string; label: string; pipelines?: true }[] = [
  { id: 'inbox', label: 'Inbox' },
  { id: 'ai', label: 'Orvo AI' },
  { id: 'search', label: 'Search' },
  { id: 'gettingStarted', label: 'Getting started' },
  { id: 'ci', label: 'Builds', pipelines: true },
  { id: 'cd', label: 'Deployments', pipelines: true },
]

export function availableRailItems({ pipelinesRail }: { pipelinesRail: boolean }): typeof RAIL_ITEMS {
  return RAIL_ITEMS.filter(({ pipelines }) => !pipelines || pipelinesRail)
}
