/*
 * Translates between a single mode per inbox category and the stored values behind it, which are
 * an inbox switch and a group of notification rules. Reading gathers both and merges them into a
 * mode; writing sets the switch first and then passes the settings through one rule change after
 * another. With a project id, the project's own values are used, and gaps are filled from the
 * general ones. The given settings object is never modified.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { InboxCategory } from '@shared/settings/notification-settings.ts'
import { notificationCategories, notificationCategoryIds } from './notification-rules.ts'
import {
  buildNotificationOverrideFromDefaults,
  getByPath,
  getProjectNotificationOverride,
  setNotificationDefault,
  setProjectNotificationOverride,
} from './notification-settings.ts'

/**
 * How an event is reported: not at all, in the inbox, or also as a system notification. A project may "inherit" that from the
 * general settings.
 */
export type InboxSourceMode = 'off' | 'inbox' | 'notify' | 'inherit'

/**
 * Notices without the inbox have no mode, and neither do notices that differ: `combine(true,
 * [true, false])` is null. An empty list counts as no notices.
 */
function combine(inbox: boolean, notices: readonly boolean[]): InboxSourceMode | null {
  const notifies = notices[0] ?? false
  if (notices.some(value => value !== notifies) || (notifies && !inbox)) return null
  if (notifies) return 'notify'
  return inbox ? 'inbox' : 'off'
}

/** Whether events of this category appear in the inbox. */
export function isInboxSourceEnabled(
  settings: AppSettings,
  projectId: string | null,
  category: InboxCategory | 'diskSpace' | 'agentNotifications',
): boolean {
  if (category === 'diskSpace') return true
  if (category === 'agentNotifications') return settings.aiAgentNotifications
  if (category === 'usage') return settings.aiUsageInbox
  // `undefined` means that the project has no choice of its own. An own `false` must survive,
  // hence `??` below instead of `||`.
  const own = projectId ? settings.inboxProjectSources[projectId]?.[category] : undefined
  return own ?? settings.inboxSources[category]
}

/** Returns how events of this category are reported. Null if that isn't the same for all its events. */
export function getInboxSourceMode(
  settings: AppSettings,
  category: InboxCategory,
  projectId: string | null = null,
): InboxSourceMode | null {
  // Usage limits have no settings per project, and their notice is a separate field instead of a
  // rule.
  if (category === 'usage')
    return projectId ? 'inherit' : combine(settings.aiUsageInbox, [settings.aiUsageSystemNotification])
  const { notificationIds } = notificationCategories[category]
  const general = buildNotificationOverrideFromDefaults(settings)
  const generalNotices = notificationIds.map(id => getByPath(general, id) as boolean)
  if (!projectId) return combine(settings.inboxSources[category], generalNotices)
  const inbox = settings.inboxProjectSources[projectId]?.[category]
  const own = notificationIds.map(id => getProjectNotificationOverride(settings, projectId, id))
  // One own value is enough to end inheritance. If all three script rules are on in general and
  // the project turns off one, the merged notices are false, true, true, and the mode is null.
  if (inbox === undefined && own.every(value => value === null)) return 'inherit'
  return combine(
    inbox ?? settings.inboxSources[category],
    own.map((value, index) => value ?? generalNotices[index]!),
  )
}

/** Whether the project has notification settings of its own. */
export function hasProjectNotificationOverrides(settings: AppSettings, projectId: string): boolean {
  // A null mode counts as well, since it arises only when the project differs somewhere or the
  // general rules are mixed and partly overridden.
  return notificationCategoryIds.some(id => getInboxSourceMode(settings, id, projectId) !== 'inherit')
}

function setInboxSource(
  settings: AppSettings,
  category: InboxCategory,
  mode: InboxSourceMode,
  projectId: string | null,
): AppSettings {
  // 'inbox' and 'notify' both store true here. What separates them is the notification rules,
  // which `setInboxSourceMode` sets.
  if (!projectId)
    return { ...settings, inboxSources: { ...settings.inboxSources, [category]: mode !== 'off' } }
  const { [projectId]: current = {}, ...others } = settings.inboxProjectSources
  // Taking the category out first lets 'inherit' simply leave it out, because a missing entry is
  // what inheriting means.
  const { [category]: _own, ...rest } = current
  const next = mode === 'inherit' ? rest : { ...rest, [category]: mode !== 'off' }
  // A project left without own categories is removed, so that no empty records pile up.
  const inboxProjectSources = Object.keys(next).length ? { ...others, [projectId]: next } : others
  return { ...settings, inboxProjectSources }
}
export function setInboxSourceMode(
  settings: AppSettings,
  category: InboxCategory,
  mode: InboxSourceMode,
  projectId: string | null = null,
): AppSettings {
  // The general settings have nothing to inherit from.
  if (mode === 'inherit' && !projectId) return settings
  if (category === 'usage')
    return projectId
      ? settings
      : { ...settings, aiUsageInbox: mode !== 'off', aiUsageSystemNotification: mode === 'notify' }
  // Each step must start from the result of the previous one, otherwise only the last rule would
  // change. Null removes a project's own rule, while 'off' and 'inbox' both store false.
  return notificationCategories[category].notificationIds.reduce<AppSettings>(
    (current, id) =>
      projectId
        ? setProjectNotificationOverride(
            current,
            projectId,
            id,
            mode === 'inherit' ? null : mode === 'notify',
          )
        : setNotificationDefault(current, id, mode === 'notify'),
    setInboxSource(settings, category, mode, projectId),
  )
}
