/*
 * Builds the schema entries for experimental features, onboarding state, notifications and
 * shortcuts. The switches use the `off` and `on` helpers, and the nested values use imported
 * normalizers. Only part of the group belongs to the 'labs' section.
 */
import { normalizeInheritedNotificationRows } from '../inbox-sources.ts'
import { normalizeNotificationSettings } from '../notification-settings.ts'
import { off, on } from '../rules.ts'
import type { SettingsEntries } from '../schema-engine.ts'
import { normalizeShortcutOverrides } from '../shortcuts/shortcut-commands.ts'
import { normalizePaneReusePolicies } from '../values/pane-policies.ts'

const section = 'labs'
/**
 * Named like the option so that entries can use the shorthand. It applies only where it is passed:
 * `mobilePreview`, for one, doesn't set it.
 */
const remoteWritable = false

/**
 * The default of `notifications` is built from three flags that match the `on` defaults of the
 * `aiNotifyOn` entries below. If one of those defaults changes, its flag here has to change too.
 */
export const labs = {
  diskSpaceUi: off(section, { remoteWritable }),
  acpV2: off(section, { remoteWritable }),
  pipelinesRail: off(section, { remoteWritable }),
  extensionsEnabled: off(section, { portability: 'machine', remoteWritable }),
  extensionPaneReuse: {
    default: {},
    section,
    normalize: normalizePaneReusePolicies,
  },
  extensionsDeveloperMode: off(section, { portability: 'machine', remoteWritable }),
  mobilePreview: off(section),
  onboardingTutorialSeen: off('general'),
  onboardingSetupDone: off('general'),
  projectNotificationInheritedRows: {
    default: {},
    section: 'notifications',
    normalize: (raw, _, context) => normalizeInheritedNotificationRows(raw, context),
    portability: 'machine',
  },
  notifications: {
    default: normalizeNotificationSettings(null, {
      sessionComplete: true,
      permissionRequest: true,
      error: true,
    }),
    section: 'notifications',
    // The value depends on other settings, so it is only determined in `postNormalize`.
    normalize: (_, fallback) => fallback,
  },
  aiNotifyOnSessionComplete: on('notifications'),
  aiNotifyOnPermissionRequest: on('notifications'),
  aiNotifyOnError: on('notifications'),
  aiAgentNotifications: on('notifications'),
  keyboardShortcuts: { default: {}, section: 'shortcuts', normalize: normalizeShortcutOverrides },
} satisfies Partial<SettingsEntries>
