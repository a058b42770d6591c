/**
 * Describes which events of scripts, AI sessions, pull requests and tasks lead to a notification.
 * The general rules and a project's override share the same records for each source, so an event
 * added to one of them is required in both.
 */
export type ScriptKind = 'script' | 'customScript' | 'shell'
export type ScriptNotificationRules = Record<ScriptKind, { success: boolean; failure: boolean }>
export interface PullRequestNotifications {
  reviewRequested: boolean
  checksFailed: boolean
  merged: boolean
  reviewSubmitted: boolean
}
export interface TaskNotifications {
  needsInput: boolean
  humanReview: boolean
  workflowFailed: boolean
  slicePlanWaiting: boolean
  stepFinished: boolean
}
export interface AiNotifications {
  sessionComplete: boolean
  permissionRequest: boolean
  error: boolean
}

/**
 * Complete instead of partial: an override holds a value for each rule, so none of them can be
 * left out to mean the general one.
 */
export interface ProjectNotificationOverride {
  enabled: boolean
  rules: ScriptNotificationRules
  ai: AiNotifications
  pullRequests: PullRequestNotifications
  tasks: TaskNotifications
}
/** The rules for all projects. Those for AI sessions are separate settings. */
export interface NotificationSettings {
  defaults: ScriptNotificationRules
  pullRequests: PullRequestNotifications
  tasks: TaskNotifications
  projectOverrides: Record<string, ProjectNotificationOverride>
}

export type InboxCategory =
  | 'usage'
  | 'aiInput'
  | 'aiCompletion'
  | 'reviewRequested'
  | 'checksFailed'
  | 'reviewOutcomes'
  | 'scripts'
