export const EXPLORER_TREE_IDS = [
  'ai',
  'scripts',
  'automations',
  'library',
  'git',
  'pullRequests',
  'envs',
  'activity',
] as const
export type ExplorerTreeId = (typeof EXPLORER_TREE_IDS)[number]

/** The visible trees of the explorer and their order. `order` contains each tree once. */
export interface ExplorerTreeLayout {
  order: ExplorerTreeId[]
  hidden: ExplorerTreeId[]
}
