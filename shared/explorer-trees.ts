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

/** Which trees the explorer shows, and in which order; `order` holds each once. */
export interface ExplorerTreeLayout {
  order: ExplorerTreeId[]
  hidden: ExplorerTreeId[]
}
