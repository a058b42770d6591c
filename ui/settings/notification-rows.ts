/*
 * Provides the texts for lists of notification switches, each row naming the setting it controls.
 * The key types reject a wrong key, but they don't notice a missing row, because an array needn't
 * contain every member of a union.
 */
import type { PullRequestNotifications, TaskNotifications } from '@shared/settings/notification-settings.ts'

/**
 * `K` is the union of keys allowed in a list, so that `key` can index the matching settings object
 * without a cast.
 */
export interface NotificationRow<K> {
  key: K
  label: string
  description?: string
}

/**
 * These keys are top-level fields of the settings, next to many unrelated ones, so the allowed
 * keys are spelled out instead of using `keyof`.
 */
export const aiNotificationRows: readonly NotificationRow<
  'aiNotifyOnSessionComplete' | 'aiNotifyOnPermissionRequest' | 'aiNotifyOnError'
>[] = [
  {
    key: 'aiNotifyOnSessionComplete',
    label: 'Session ready',
    description: 'An AI session finished and is ready for the next prompt.',
  },
  {
    key: 'aiNotifyOnPermissionRequest',
    label: 'Permission request',
    description: 'An AI session needs you to approve an action.',
  },
  { key: 'aiNotifyOnError', label: 'Session error', description: 'An AI session reported an error.' },
]
/**
 * Also separate fields. The rule table for projects has no rows for them.
 */
export const diskSpaceNotificationRows: readonly NotificationRow<
  'diskSpaceNotifyLow' | 'diskSpaceNotifyCritical' | 'diskSpaceNotifySweepResults'
>[] = [
  {
    key: 'diskSpaceNotifyLow',
    label: 'Low space',
    description: 'Notify when disk space runs low while the app is in the background.',
  },
  {
    key: 'diskSpaceNotifyCritical',
    label: 'Critical space',
    description: 'Notify when disk space becomes critical while the app is in the background.',
  },
  {
    key: 'diskSpaceNotifySweepResults',
    label: 'Sweep results',
    description: 'Send sweep results as OS notifications. Results always appear in Inbox.',
  },
]
/**
 * Keys are relative to their group: `merged` here is `pullRequests.merged` in the rule table.
 */
export const pullRequestNotificationRows: readonly NotificationRow<keyof PullRequestNotifications>[] = [
  {
    key: 'reviewRequested',
    label: 'Review requested',
    description: 'Someone asked you to review a pull request.',
  },
  {
    key: 'reviewSubmitted',
    label: 'Review submitted',
    description: 'Someone reviewed a pull request you opened.',
  },
  {
    key: 'checksFailed',
    label: 'Checks failed',
    description: 'Checks went red on a pull request you opened.',
  },
  { key: 'merged', label: 'Merged', description: 'A pull request you opened was merged.' },
]
/**
 * These rows have no description, so whatever displays them must cope without one.
 */
export const taskNotificationRows: readonly NotificationRow<keyof TaskNotifications>[] = [
  { key: 'needsInput', label: 'Needs input' },
  { key: 'humanReview', label: 'Ready for human review' },
  { key: 'workflowFailed', label: 'Workflow failed' },
  { key: 'slicePlanWaiting', label: 'Slice plan waiting' },
  { key: 'stepFinished', label: 'Step finished' },
]
