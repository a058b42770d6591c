/*
 * Normalizes, reads and changes the notification rules, both general ones and those of projects.
 * The general AI rules are three separate settings fields and the rest is in `notifications`,
 * whereas a project's override holds all groups in one object, addressed by paths such as
 * `pullRequests.merged`. A second record lists the rows that each project inherits, and for these
 * the override stores a copy of the general value. The two functions that set a rule therefore
 * finish with `applyInheritedNotificationRows`, which refreshes the copies.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type {
  AiNotifications,
  NotificationSettings,
  ProjectNotificationOverride,
  PullRequestNotifications,
  ScriptNotificationRules,
  TaskNotifications,
} from '@shared/settings/notification-settings.ts'
import { isPlainRecord, mapRecord } from '@shared/value-coercers.ts'
import { notificationRuleRowIds } from './notification-rules.ts'
import { isKeptProject } from './rules.ts'
import { cloneSettingValue, type SettingsNormalizeContext } from './schema-engine.ts'

/**
 * The part of the settings needed here. The setters are generic over it, so they accept complete
 * settings and return them with the same type.
 */
type NotificationKeys = Pick<
  AppSettings,
  | 'notifications'
  | 'projectNotificationInheritedRows'
  | 'aiNotifyOnSessionComplete'
  | 'aiNotifyOnPermissionRequest'
  | 'aiNotifyOnError'
>

/** Returns a copy of `defaults`. Where `raw` contains a boolean, that replaces the default. */
function flags<T extends object>(raw: unknown, defaults: T): T {
  const source = isPlainRecord(raw) ? raw : {}
  // Going through the defaults, not the source, drops unknown keys and yields a complete result.
  const pairs = Object.entries(defaults).map(([key, value]) => [
    key,
    typeof source[key] === 'boolean' ? source[key] : value,
  ])
  return Object.fromEntries(pairs) as T
}
function scriptRules(raw: unknown, defaults: ScriptNotificationRules): ScriptNotificationRules {
  const source = isPlainRecord(raw) ? raw : {}
  return {
    script: flags(source.script, defaults.script),
    customScript: flags(source.customScript, defaults.customScript),
    shell: flags(source.shell, defaults.shell),
  }
}

/**
 * Sharing this object is harmless, because `flags` builds a new one for each kind of script.
 */
const BOTH = { success: true, failure: true }
const ALL_SCRIPTS: ScriptNotificationRules = { script: BOTH, customScript: BOTH, shell: BOTH }
const ALL_PULL_REQUESTS: PullRequestNotifications = {
  reviewRequested: true,
  checksFailed: true,
  merged: true,
  reviewSubmitted: true,
}
const MOST_TASKS: TaskNotifications = {
  needsInput: true,
  humanReview: true,
  workflowFailed: true,
  slicePlanWaiting: true,
  stepFinished: false,
}

export function normalizeNotificationSettings(
  raw: unknown,
  ai: AiNotifications,
  context: SettingsNormalizeContext = {},
): NotificationSettings {
  const source = isPlainRecord(raw) ? raw : {}
  // The general rules must be normalized before the projects, because they fill the gaps there. If
  // `merged` is off in general and a project doesn't store it, the project gets off too, not the
  // built-in on.
  const defaults = scriptRules(source.defaults, ALL_SCRIPTS)
  const pullRequests = flags(source.pullRequests, ALL_PULL_REQUESTS)
  const tasks = flags(source.tasks, MOST_TASKS)
  const projectOverrides = mapRecord(source.projectOverrides, (own, projectId) => {
    if (!isPlainRecord(own) || !isKeptProject(projectId, context, true)) return undefined
    return {
      enabled: Boolean(own.enabled),
      rules: scriptRules(own.rules, defaults),
      ai: flags(own.ai, ai),
      pullRequests: flags(own.pullRequests, pullRequests),
      tasks: flags(own.tasks, tasks),
    }
  })
  return { defaults, pullRequests, tasks, projectOverrides }
}

/**
 * Bridges the two names of each AI rule: the field `aiNotifyOnError` is `ai.error` in an override.
 * `setNotificationDefault` does the reverse.
 */
export function aiNotificationDefaults(settings: NotificationKeys): AiNotifications {
  return {
    sessionComplete: settings.aiNotifyOnSessionComplete,
    permissionRequest: settings.aiNotifyOnPermissionRequest,
    error: settings.aiNotifyOnError,
  }
}
/** Converts the general notification rules into the form in which a project's own rules are stored. */
export function buildNotificationOverrideFromDefaults(
  settings: NotificationKeys,
): ProjectNotificationOverride {
  const { defaults, pullRequests, tasks } = settings.notifications
  // Without the clone, the override would share nested objects with the general settings, and a
  // change to one could show up in the other.
  return cloneSettingValue({
    enabled: true,
    rules: defaults,
    ai: aiNotificationDefaults(settings),
    pullRequests,
    tasks,
  })
}

// `path` must never come from user input, because it could then lead to an object's prototype.
export function getByPath(record: object, path: string): unknown {
  // 'rules.script.failure' reads `rules`, then `script`, then `failure`. A missing object on the
  // way throws.
  return path.split('.').reduce<unknown>((value, key) => (value as Record<string, unknown>)[key], record)
}
/**
 * Works on a copy, so `record` stays unchanged. The path needs at least two parts: for 'ai.error',
 * the object `ai` is looked up and its field `error` is set.
 */
function setByPath<T extends object>(record: T, path: string, value: unknown): T {
  const copy = cloneSettingValue(record)
  const keys = path.split('.')
  const last = keys.pop()!
  ;(getByPath(copy, keys.join('.')) as Record<string, unknown>)[last] = value
  return copy
}

/** Returns the rules of all projects. Where a project has no rule of its own, the general one is filled in. */
export function applyInheritedNotificationRows(settings: NotificationKeys): NotificationSettings {
  const general = buildNotificationOverrideFromDefaults(settings)
  const { notifications, projectNotificationInheritedRows: inherited } = settings
  const projectOverrides = mapRecord(notifications.projectOverrides, (override, projectId) => {
    const own = override as ProjectNotificationOverride
    // A disabled override is left as it is, and an enabled one without a list inherits nothing.
    const rows = (own.enabled && inherited[projectId]) || []
    return rows.reduce((current, row) => setByPath(current, row, getByPath(general, row)), own)
  })
  return { ...notifications, projectOverrides }
}

/** Returns what a project has set for a rule. Null if it uses the general setting. */
export function getProjectNotificationOverride(
  settings: NotificationKeys,
  projectId: string,
  rowId: string,
): boolean | null {
  const override = settings.notifications.projectOverrides[projectId]
  const inherits = settings.projectNotificationInheritedRows[projectId]?.includes(rowId)
  // Null must stay distinct from `false`, which is a project's own choice to turn the rule off.
  return override?.enabled && !inherits ? (getByPath(override, rowId) as boolean) : null
}

/**
 * Both records must lose the project. Leftover inherited rows would be taken as the starting point
 * when the project next sets a rule.
 */
export function clearProjectNotificationOverride<T extends NotificationKeys>(
  settings: T,
  projectId: string,
): T {
  const { [projectId]: _override, ...projectOverrides } = settings.notifications.projectOverrides
  const { [projectId]: _rows, ...rows } = settings.projectNotificationInheritedRows
  return {
    ...settings,
    notifications: { ...settings.notifications, projectOverrides },
    projectNotificationInheritedRows: rows,
  }
}

/** Sets a rule for one project. With null, the project uses the general setting again. */
export function setProjectNotificationOverride<T extends NotificationKeys>(
  settings: T,
  projectId: string,
  rowId: string,
  value: boolean | null,
): T {
  const override = settings.notifications.projectOverrides[projectId]
  // Without a stored list, an enabled override owns all its rules, while a project without one
  // inherits them all.
  const before =
    settings.projectNotificationInheritedRows[projectId] ?? (override?.enabled ? [] : notificationRuleRowIds)
  // Only the given row depends on `value`; the others keep their state. If a project without own
  // rules sets `ai.error`, 17 of the 18 rows stay inherited.
  const rows = notificationRuleRowIds.filter(id => (id === rowId ? value === null : before.includes(id)))
  // With every row inherited, nothing of its own is left, so the project's entries are removed
  // altogether.
  if (rows.length === notificationRuleRowIds.length)
    return clearProjectNotificationOverride(settings, projectId)

  // A disabled override isn't revived with its old values but replaced by a copy of the general
  // rules.
  const own = override?.enabled ? override : buildNotificationOverrideFromDefaults(settings)
  const next = {
    ...settings,
    notifications: {
      ...settings.notifications,
      projectOverrides: {
        ...settings.notifications.projectOverrides,
        [projectId]: value === null ? own : setByPath(own, rowId, value),
      },
    },
    projectNotificationInheritedRows: { ...settings.projectNotificationInheritedRows, [projectId]: rows },
  }
  // When a rule returns to the general setting, `own` still contains the project's old value. This
  // step overwrites it.
  return { ...next, notifications: applyInheritedNotificationRows(next) }
}

export function setNotificationDefault<T extends NotificationKeys>(
  settings: T,
  rowId: string,
  value: boolean,
): T {
  // The general rules are put into the form of an override, so that the same paths work for them,
  // and are then spread over their own fields again. `enabled` has no general counterpart and is
  // left out.
  const { ai, rules, pullRequests, tasks } = setByPath(
    buildNotificationOverrideFromDefaults(settings),
    rowId,
    value,
  )
  const next = {
    ...settings,
    aiNotifyOnSessionComplete: ai.sessionComplete,
    aiNotifyOnPermissionRequest: ai.permissionRequest,
    aiNotifyOnError: ai.error,
    notifications: { ...settings.notifications, defaults: rules, pullRequests, tasks },
  }
  // Projects that inherit this row hold a copy of the old value, which has to follow the change.
  return { ...next, notifications: applyInheritedNotificationRows(next) }
}
