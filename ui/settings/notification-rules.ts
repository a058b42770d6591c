/*
 * Defines the notification rules and their relation to the inbox. The same rule ids are grouped
 * twice: the table arranges them by subject, while the categories bundle those that are switched
 * together with an inbox category. Ids are paths such as `ai.error` that `getByPath` follows
 * through an override object, so ids and the shape of that object must change together. A last map
 * leads from the kind of a single event to its category.
 */
import type { InboxCategory } from '@shared/settings/notification-settings.ts'

/**
 * The id is a plain string, so the compiler doesn't notice a wrong path. Reading `ai.typo` gives
 * undefined, and a wrong first part throws.
 */
interface RuleRow {
  /** Path of keys to the rule within a project's own settings. */
  id: string
  label: string
}
/** The rules that a project can override. `field` is the settings row with the rules for all projects. */
export const notificationRuleTable: readonly { label: string; field: string; rows: readonly RuleRow[] }[] = [
  {
    label: 'Scripts and commands',
    field: 'notifications.runs',
    rows: [
      { id: 'rules.script.success', label: 'Script succeeds' },
      { id: 'rules.script.failure', label: 'Script fails' },
      { id: 'rules.customScript.success', label: 'Custom script succeeds' },
      { id: 'rules.customScript.failure', label: 'Custom script fails' },
      { id: 'rules.shell.success', label: 'Shell command succeeds' },
      { id: 'rules.shell.failure', label: 'Shell command exits with an error' },
    ],
  },
  {
    label: 'AI sessions',
    field: 'notifications.ai-threads',
    rows: [
      { id: 'ai.sessionComplete', label: 'Session ready' },
      { id: 'ai.permissionRequest', label: 'Permission request' },
      { id: 'ai.error', label: 'Session error' },
    ],
  },
  {
    label: 'Pull requests',
    field: 'notifications.pull-requests',
    rows: [
      { id: 'pullRequests.reviewRequested', label: 'Review requested' },
      { id: 'pullRequests.checksFailed', label: 'Checks failed' },
      { id: 'pullRequests.merged', label: 'Merged' },
      { id: 'pullRequests.reviewSubmitted', label: 'Review submitted' },
    ],
  },
  {
    label: 'Tasks',
    field: 'notifications.tasks',
    rows: [
      { id: 'tasks.needsInput', label: 'Needs input' },
      { id: 'tasks.humanReview', label: 'Human review' },
      { id: 'tasks.workflowFailed', label: 'Workflow failed' },
      { id: 'tasks.slicePlanWaiting', label: 'Slice plan waiting' },
      { id: 'tasks.stepFinished', label: 'Step finished' },
    ],
  },
]
/**
 * `setProjectNotificationOverride` compares the length of a project's inherited rows with the
 * length of this list to see whether anything is still overridden. Ids must therefore be unique.
 * Stored rows are also brought into this order.
 */
export const notificationRuleRowIds = notificationRuleTable.flatMap(({ rows }) => rows.map(({ id }) => id))

/**
 * The `Record` type forces an entry for each inbox category. The reverse doesn't hold: `ai.error`,
 * the success rules and the task rules belong to no category, so a category's mode doesn't affect
 * them. `usage` has an empty list, because its notice is stored in `aiUsageSystemNotification`.
 * Where a category has several ids, as `scripts` does, they may be set differently, and the
 * category then has no single mode.
 */
export const notificationCategories: Record<
  InboxCategory,
  { label: string; description: string; notificationIds: readonly string[] }
> = {
  usage: { label: 'AI usage limits', description: 'Critical limits and spent budgets', notificationIds: [] },
  aiInput: {
    label: 'AI needs input',
    description: 'Permissions, questions, plans, next steps',
    notificationIds: ['ai.permissionRequest'],
  },
  aiCompletion: {
    label: 'Thread finished',
    description: 'When its pane is not visible',
    notificationIds: ['ai.sessionComplete'],
  },
  reviewRequested: {
    label: 'Review requested',
    description: 'Direct and team requests',
    notificationIds: ['pullRequests.reviewRequested'],
  },
  checksFailed: {
    label: 'Checks failed',
    description: 'Your pull requests',
    notificationIds: ['pullRequests.checksFailed'],
  },
  reviewOutcomes: {
    label: 'Review outcomes',
    description: 'Approved, changes requested, merged',
    notificationIds: ['pullRequests.reviewSubmitted', 'pullRequests.merged'],
  },
  scripts: {
    label: 'Scripts',
    description: 'Non-zero exit',
    notificationIds: ['rules.script.failure', 'rules.customScript.failure', 'rules.shell.failure'],
  },
}
/**
 * `Object.keys` returns plain strings, hence the cast. The order is that of the entries above.
 */
export const notificationCategoryIds = Object.keys(notificationCategories) as InboxCategory[]

/**
 * The inbox category to which each kind of notification belongs. Those about the disk space and from agents have settings
 * elsewhere.
 */
export const notificationKindCategory = {
  diskSpaceLow: 'diskSpace',
  diskSpaceSweep: 'diskSpace',
  diskSpaceFailure: 'diskSpace',
  extension: null,
  usageLimit: 'usage',
  aiPermission: 'aiInput',
  aiQuestion: 'aiInput',
  aiPlan: 'aiInput',
  aiNextStep: 'aiInput',
  aiCompletion: 'aiCompletion',
  aiNotification: 'agentNotifications',
  prReviewRequested: 'reviewRequested',
  prChecksFailing: 'checksFailed',
  prApproved: 'reviewOutcomes',
  prChangesRequested: 'reviewOutcomes',
  prMerged: 'reviewOutcomes',
  scriptFailed: 'scripts',
  automation: null,
} as const satisfies Record<string, InboxCategory | 'diskSpace' | 'agentNotifications' | null>
