/*
 * Joins the entries of all topics into one schema, and adds the steps that adjust settings which
 * depend on each other. A step receives values that already passed the rules of their own entries,
 * and returns either the same object or a changed copy. Some steps also look at the raw input,
 * because the values are already filled with defaults and no longer show what was really given.
 */
import { enabledRegistryAgentsOf } from '@shared/settings/agent-settings.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { DEFAULT_PRIMARY_COLOR } from '@/model/app/colors/theme-palettes.ts'
import { DEFAULT_STATUS_COLORS, LEGACY_STATUS_COLORS } from '@/model/settings/status-colors.ts'
import {
  aiNotificationDefaults,
  applyInheritedNotificationRows,
  normalizeNotificationSettings,
} from './notification-settings.ts'
import { isKeptProject } from './rules.ts'
import type { SettingsSchema } from './schema-engine.ts'
import { ai, modelLists } from './schema/ai.ts'
import { appearance } from './schema/appearance.ts'
import { diskSpace } from './schema/disk-space.ts'
import { general, updates } from './schema/general.ts'
import { git } from './schema/git.ts'
import { inboxAndUsage } from './schema/inbox-usage.ts'
import { labs } from './schema/labs.ts'
import { tasks } from './schema/tasks.ts'
import { terminal } from './schema/terminal.ts'
import { normalizeAgentProfileMap } from './structured-values.ts'

type Step = SettingsSchema['postNormalize'][number]

const orderUsageThresholds: Step = values => {
  const { aiUsageLowPercentLeft: low, aiUsageCriticalPercentLeft: critical } = values
  // The comparisons are strict, so equal thresholds are rejected too. Both are then replaced
  // together, since correcting only one could leave them in the wrong order.
  const ordered = 0 < critical && critical < low && low < 100
  return ordered ? values : { ...values, aiUsageLowPercentLeft: 30, aiUsageCriticalPercentLeft: 15 }
}
const orderDiskThresholds: Step = values => {
  // These minimums leave room below the soft limits: the hard ones can still be 1 percent and 0
  // GB. A soft limit of 10 percent turns a hard one of 12 into 9.
  const diskSpaceSoftPercent = Math.max(2, values.diskSpaceSoftPercent)
  const diskSpaceSoftCapGb = Math.max(1, values.diskSpaceSoftCapGb)
  return {
    ...values,
    diskSpaceSoftPercent,
    diskSpaceSoftCapGb,
    diskSpaceHardPercent: Math.min(values.diskSpaceHardPercent, diskSpaceSoftPercent - 1),
    diskSpaceHardCapGb: Math.min(values.diskSpaceHardCapGb, diskSpaceSoftCapGb - 1),
    diskSpaceHardIdleMinutes: Math.min(values.diskSpaceHardIdleMinutes, values.diskSpaceSoftIdleHours * 60),
  }
}

/**
 * These are prefixes of setting names: `taskPlanning` leads to `taskPlanningProvider`,
 * `taskPlanningModel` and `taskPlanningEffort`.
 */
const TASK_STEPS = ['taskPlanning', 'taskImplementation', 'taskReview'] as const
const OTHERS = [
  'gitCommitMessage',
  'prSemanticGrouping',
  'gitCommitSplit',
  'aiCompletion',
  'terminalCommandSuggestion',
  'automationModify',
  'appAiPrompt',
] as const
/** Removes models that have no effect: a custom agent brings its own model, and a model without an agent means nothing. */
const dropIdleModels: Step = values => {
  const next: AppSettings = { ...values }
  for (const name of [...TASK_STEPS, 'prSemanticGrouping', 'gitCommitSplit'] as const) {
    // A missing provider is skipped here too, and the loop below clears its model.
    if (!next[`${name}Provider`]?.startsWith('agent:')) continue
    next[`${name}Model`] = null
    next[`${name}Effort`] = null
  }
  for (const name of [...TASK_STEPS, ...OTHERS]) if (!next[`${name}Provider`]) next[`${name}Model`] = null
  return next
}
const checkAgentAccounts: Step = (values, context) => ({
  ...values,
  agentAccountDefaults: normalizeAgentProfileMap(values.agentAccountDefaults, values.agentProfiles, id =>
    isKeptProject(id, context, false),
  ),
})
const migrateBrandColors: Step = (values, _, raw) => {
  // Checks the raw input because this step itself sets the flag in the result. Once that is
  // stored, a chosen primary color is no longer reset.
  if (raw.brandMigration === 1) return values
  const statusColors = { ...values.statusColors }
  // Only a status color that still equals the old default is exchanged. Any other color stays,
  // unlike the primary color.
  for (const status of ['idle', 'running'] as const)
    if (statusColors[status] === LEGACY_STATUS_COLORS[status])
      statusColors[status] = DEFAULT_STATUS_COLORS[status]
  return { ...values, primaryColor: DEFAULT_PRIMARY_COLOR, statusColors, brandMigration: 1 }
}
const buildNotifications: Step = (values, context, raw) => {
  // Starts from the raw notifications, because their defaults depend on AI settings that had to be
  // normalized first.
  const notifications = normalizeNotificationSettings(
    raw.notifications,
    aiNotificationDefaults(values),
    context,
  )
  return { ...values, notifications: applyInheritedNotificationRows({ ...values, notifications }) }
}
/** Settings from older versions have no `enabledRegistryAgents`. The default agent must stay enabled in that case. */
const keepAgentInUse: Step = (values, _, raw) => {
  // An empty list is a choice as well and stays empty.
  if (Array.isArray(raw.enabledRegistryAgents)) return values
  const { defaultAiProvider } = values
  return { ...values, enabledRegistryAgents: enabledRegistryAgentsOf({ defaultAiProvider }) }
}

export const settingsSchema: SettingsSchema = {
  entries: {
    ...updates,
    ...appearance,
    ...modelLists,
    ...terminal,
    ...general,
    ...tasks,
    ...inboxAndUsage,
    ...diskSpace,
    ...labs,
    ...ai,
    ...git,
  },
  postNormalize: [
    orderUsageThresholds,
    orderDiskThresholds,
    dropIdleModels,
    checkAgentAccounts,
    migrateBrandColors,
    buildNotifications,
    keepAgentInUse,
  ],
}
