/*
 * Builds the tabs of a project's settings page along with the number of overrides shown on each.
 * Notification rules are checked one by one, task sizes are counted by a helper, and script
 * scanning is either overridden or not. The result is a snapshot, so it must be built again after
 * the settings change.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { notificationRuleRowIds } from './notification-rules.ts'
import { getProjectNotificationOverride } from './notification-settings.ts'
import { countTaskSizeOverrides } from './tasks/field-values.ts'

export interface ProjectSettingsTab {
  label: string
  value: 'notifications' | 'tasks' | 'appearance' | 'task-scanning'
  /** How many settings the project overrides on this tab. */
  count: number
}

export function projectSettingsTabs(settings: AppSettings, projectId: string): ProjectSettingsTab[] {
  // The comparison is with null, because a rule that the project turned off is an override as
  // well. One rule set to true and one to false count as 2.
  const ownRules = notificationRuleRowIds.filter(
    row => getProjectNotificationOverride(settings, projectId, row) !== null,
  )
  const { projectOverrides, sizes } = settings.tasks
  return [
    { label: 'Notifications', value: 'notifications', count: ownRules.length },
    { label: 'Tasks', value: 'tasks', count: countTaskSizeOverrides(projectOverrides[projectId], sizes) },
    { label: 'Appearance', value: 'appearance', count: 0 },
    // Only the computer itself may change this setting.
    ...(isRemoteControlClient()
      ? []
      : [
          {
            label: 'Script scanning',
            value: 'task-scanning' as const,
            count: Object.hasOwn(settings.projectAutoRescanOverrides, projectId) ? 1 : 0,
          },
        ]),
  ]
}
