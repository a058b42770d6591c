import type { PaneReusePolicy } from '@shared/settings/app-settings.ts'

export const PANE_REUSE_POLICIES: readonly PaneReusePolicy[] = ['never', 'focusedThenFirst', 'sameProject']

/** The kinds of panes that a default template can surround, and whether it does so unless told otherwise. */
export const PANE_TEMPLATE_KINDS = [
  ['script', 'Scripts', 'Scripts opened from project/package script lists.', 'apply'],
  ['shell', 'Terminals', 'Project and package shell panes.', 'apply'],
  ['ai', 'AI panes', 'AI sessions opened from projects or workspaces.', 'apply'],
  ['gitCommit', 'Git commit', 'Git commit/status panes.', 'apply'],
  ['gitCommitDiff', 'Git diff', 'Read-only historical commit diff panes.', 'apply'],
  ['gitCommitGraph', 'Git tree', 'Commit graph panes.', 'apply'],
  ['gitWorktree', 'Git worktrees', 'Linked worktree review panes.', 'apply'],
  ['automation', 'Automations', 'Automation editor panes.', 'apply'],
  ['pullRequest', 'Pull requests', 'Pull-request overview panes.', 'skip'],
  ['pullRequestDiff', 'Pull request reviews', 'Pull-request diff and review panes.', 'skip'],
  ['taskBoard', 'Task boards', 'Project task board panes.', 'skip'],
] as const

export function defaultPaneTemplatePolicies(): Record<string, 'apply' | 'skip'> {
  return Object.fromEntries(PANE_TEMPLATE_KINDS.map(([kind, , , policy]) => [kind, policy]))
}
