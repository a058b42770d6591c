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

/** What happens when a pane opens in a project that has a default template. */
export const TEMPLATE_APPLY_MODES = [
  {
    value: 'auto',
    label: 'Auto',
    description: 'Apply the default template immediately and show a cancel action.',
  },
  {
    value: 'confirmModal',
    label: 'Confirm modal',
    description: 'Ask before applying the default template.',
  },
  {
    value: 'confirmToast',
    label: 'Confirm toast',
    description: 'Open the pane normally and offer to apply the template from a toast.',
  },
  { value: 'disabled', label: 'Disabled', description: 'Never apply the default template automatically.' },
] as const

/** Policies are kept by an extension and one of its panes. */
export function paneReuseKey(extension: string, pane: string): string {
  return `${extension}/${pane}`
}
export function paneReusePolicyFor(
  policies: Readonly<Record<string, PaneReusePolicy>> | null | undefined,
  extension: string,
  pane: string,
): PaneReusePolicy {
  const key = paneReuseKey(extension, pane)
  return policies && Object.hasOwn(policies, key) ? policies[key]! : 'sameProject'
}
