export type TemplatePolicy = 'apply' | 'skip'

/** Kinds of panes that a default template may surround, and whether it does so by default. */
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
