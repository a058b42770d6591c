export type TemplatePolicy = 'apply' | 'skip'

/** The kinds of panes that a default template can surround, and whether it does so unless told otherwise. */
export const DEFAULT_TEMPLATE_POLICIES = {
  script: 'apply',
  shell: 'apply',
  ai: 'apply',
  gitCommit: 'apply',
  gitCommitDiff: 'apply',
  gitCommitGraph: 'apply',
  gitWorktree: 'apply',
  automation: 'apply',
  pullRequest: 'skip',
  pullRequestDiff: 'skip',
  taskBoard: 'skip',
} as const satisfies Record<string, TemplatePolicy>
