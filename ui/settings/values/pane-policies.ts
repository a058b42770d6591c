import type { PaneReusePolicy } from '@shared/settings/app-settings.ts'
import { DEFAULT_TEMPLATE_POLICIES, type TemplatePolicy } from '@shared/settings/template-policies.ts'
import { mapRecord } from '@shared/value-coercers.ts'

export const PANE_REUSE_POLICIES: readonly PaneReusePolicy[] = ['never', 'focusedThenFirst', 'sameProject']

/** Kinds of panes that can open together with the project's default template. Each has a name, a label and a description. */
export const PANE_TEMPLATE_KINDS = [
  ['script', 'Scripts', 'Scripts opened from project/package script lists.'],
  ['shell', 'Terminals', 'Project and package shell panes.'],
  ['ai', 'AI panes', 'AI sessions opened from projects or workspaces.'],
  ['gitCommit', 'Git commit', 'Git commit/status panes.'],
  ['gitCommitDiff', 'Git diff', 'Read-only historical commit diff panes.'],
  ['gitCommitGraph', 'Git tree', 'Commit graph panes.'],
  ['gitWorktree', 'Git worktrees', 'Linked worktree review panes.'],
  ['automation', 'Automations', 'Automation editor panes.'],
  ['pullRequest', 'Pull requests', 'Pull-request overview panes.'],
  ['pullRequestDiff', 'Pull request reviews', 'Pull-request diff and review panes.'],
  ['taskBoard', 'Task boards', 'Project task board panes.'],
] as const

export function defaultPaneTemplatePolicies(): Record<string, TemplatePolicy> {
  return { ...DEFAULT_TEMPLATE_POLICIES }
}

/** Choices for opening a pane in a project that has a default template. */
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

/** Returns the key under which the setting for an extension's pane is stored. */
export function paneReuseKey(extension: string, pane: string): string {
  return `${extension}/${pane}`
}
export function normalizePaneReusePolicies(raw: unknown): Record<string, PaneReusePolicy> {
  return mapRecord(raw, (policy, key) =>
    key.includes('/') && key.length <= 300 ? PANE_REUSE_POLICIES.find(known => known === policy) : undefined,
  )
}
export function paneReusePolicyFor(
  policies: Readonly<Record<string, PaneReusePolicy>> | null | undefined,
  extension: string,
  pane: string,
): PaneReusePolicy {
  const key = paneReuseKey(extension, pane)
  return policies && Object.hasOwn(policies, key) ? policies[key]! : 'sameProject'
}
