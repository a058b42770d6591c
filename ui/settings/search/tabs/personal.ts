/*
 * Builds the search rows for the account, appearance, shortcuts, notifications and inbox pages.
 * Some rows depend on the context, such as the platform or whether this is a remote control
 * client. Most edit whole settings, but the categories of the inbox share several settings
 * objects, so their rows bring their own functions to read, reset and summarize just their part.
 * Those functions go through the same helpers for notification defaults and source modes, and
 * their resets return only the settings that the inbox covers.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { ENVIRONMENTS_UI_OPTIONS } from '@shared/project-envs.ts'
import type { InboxCategory } from '@shared/settings/notification-settings.ts'
import { NEUTRAL_TONE_OPTIONS } from '@/model/app/colors/theme-palettes.ts'
import { getInboxSourceMode, type InboxSourceMode, setInboxSourceMode } from '../../inbox-source-modes.ts'
import {
  aiNotificationRows,
  diskSpaceNotificationRows,
  type NotificationRow,
  pullRequestNotificationRows,
  taskNotificationRows,
} from '../../notification-rows.ts'
import { notificationCategories, notificationCategoryIds } from '../../notification-rules.ts'
import {
  buildNotificationOverrideFromDefaults,
  getByPath,
  setNotificationDefault,
} from '../../notification-settings.ts'
import {
  pinnedRailNarrowBehaviorOptions,
  pinnedRailSideOptions,
  sideOptions,
  statusIconStyleOptions,
  tabStripPositionOptions,
} from '../../setting-options.ts'
import { getShortcutCommandLabel } from '../../shortcuts/command-labels.ts'
import { listShortcutActionGroups } from '../../shortcuts/listing.ts'
import {
  makeSettingsFieldId,
  settingMemberTracker,
  type SettingsSearchContext,
  type SettingsSearchEntry,
  shortcutTracker,
} from '../entry.ts'
import { entryRows } from '../entry-rows.ts'

/**
 * In a remote control client the second row is left out, and the account row remains.
 */
export const accountEntries = ({ isRemoteControlClient }: SettingsSearchContext): SettingsSearchEntry[] => [
  ...entryRows('account', null, [['profile', 'Orvo account']]),
  ...(isRemoteControlClient
    ? []
    : entryRows('account', 'Uses your account', [['remote-control', 'Remote control']])),
]

/**
 * Rows are built in several calls so that the conditional ones keep their place: interface zoom,
 * if supported, comes between neutral tone and window texture opacity. "Layout" appears twice,
 * with "Rail buttons" in between. Grouped search results join both parts under one heading.
 */
export function appearanceEntries(context: SettingsSearchContext): SettingsSearchEntry[] {
  return [
    ...entryRows('appearance', 'Color scheme', [
      [
        'color-scheme',
        'Color scheme',
        { keys: ['colorScheme'], keywords: ['theme', 'dark mode', 'light mode', 'system'] },
      ],
    ]),
    ...entryRows('appearance', null, [
      ['accent', 'Accent', { keys: ['primaryColor'], keywords: ['primary color', 'theme', 'highlight'] }],
      [
        'neutral-tone',
        'Neutral tone',
        { keys: ['neutralTone'], options: NEUTRAL_TONE_OPTIONS, keywords: ['grey', 'gray', 'background'] },
      ],
    ]),
    ...(context.interfaceZoomSupported
      ? entryRows('appearance', null, [
          ['interface-zoom', 'Interface zoom', { keys: ['interfaceZoom'], keywords: ['scale', 'font size'] }],
        ])
      : []),
    ...(context.desktopWindowSupported
      ? entryRows('appearance', null, [
          [
            'dim-window-on-blur',
            'Dim window when unfocused',
            { keys: ['dimWindowOnBlur'], keywords: ['inactive'] },
          ],
        ])
      : []),
    ...entryRows('appearance', null, [
      ['window-texture-opacity', 'Window texture opacity', { keys: ['windowTextureOpacity'], unit: '%' }],
    ]),
    ...entryRows('appearance', 'Layout', [
      [
        'explorer-side',
        'Explorer side',
        { keys: ['explorerSide'], options: sideOptions, keywords: ['sidebar'] },
      ],
      ['project-rail-side', 'Spaces rail side', { keys: ['projectRailSide'], options: sideOptions }],
      ['pinned-rail-side', 'Shelf side', { keys: ['pinnedRailSide'], options: pinnedRailSideOptions }],
    ]),
    ...entryRows('appearance', 'Rail buttons', [
      [
        'rail-buttons',
        'Rail buttons',
        { keys: ['railButtonsHidden', 'aiUsageRailButton'], keywords: ['hide'] },
      ],
    ]),
    ...entryRows('appearance', 'Layout', [
      [
        'pinned-rail-narrow',
        'Shelf on narrow windows',
        { keys: ['pinnedRailNarrowBehavior'], options: pinnedRailNarrowBehaviorOptions },
      ],
      ['inactive-pane-opacity', 'Inactive pane opacity', { keys: ['inactivePaneOpacity'], unit: '%' }],
      [
        'active-pane-border-animation',
        'Animate active pane border',
        { keys: ['animateActivePaneBorder'], keywords: ['motion', 'focus'] },
      ],
      ['tab-strip', 'Tab strip', { keys: ['tabStripPosition'], options: tabStripPositionOptions }],
      [
        'environments-tree',
        'Environments tree',
        { keys: ['environmentsUi'], options: ENVIRONMENTS_UI_OPTIONS, keywords: ['worktree'] },
      ],
      [
        'status-icons',
        'Status icons',
        { keys: ['statusIconStyle'], options: statusIconStyleOptions, keywords: ['faces'] },
      ],
      ['spaces-filter-tabs', "Only show the selected project's tabs", 'spacesFilterTabs'],
      [
        'ai-animations',
        'AI generation animations',
        {
          keys: ['aiGenerationAnimationsEnabled'],
          description: 'Busy indicators stay on either way.',
          keywords: ['motion', 'glow'],
        },
      ],
    ]),
    ...entryRows('appearance', 'Status colors', [
      [
        'status-colors',
        'Status colors',
        { keys: ['statusColors'], keywords: ['idle', 'running', 'succeeded', 'failed', 'stopped'] },
      ],
    ]),
  ]
}

/**
 * Lists the rows for shortcuts. Commands that this application doesn't offer are included, because imported settings may contain
 * them.
 */
export const shortcutsEntries = ({ shortcutGating }: SettingsSearchContext): SettingsSearchEntry[] => [
  ...entryRows('shortcuts', null, [['all', 'Keyboard shortcuts', { keywords: ['keybindings', 'hotkeys'] }]]),
  ...listShortcutActionGroups(shortcutGating, () => true).flatMap(group =>
    group.actions.map(action => ({
      id: makeSettingsFieldId('shortcuts', action.id),
      tab: 'shortcuts',
      section: group.label,
      label: getShortcutCommandLabel(action),
      keywords: ['Shortcut', 'Keybinding'],
      command: action,
      ...shortcutTracker(action.id),
    })),
  ),
]

/**
 * The settings that a reset on the inbox page may change. A reset that writes to another setting
 * needs its key here, otherwise that change is dropped from the result.
 */
const INBOX_KEYS = [
  'aiUsageInbox',
  'aiUsageSystemNotification',
  'inboxSources',
  'inboxProjectSources',
  'notifications',
  'projectNotificationInheritedRows',
  'aiNotifyOnSessionComplete',
  'aiNotifyOnPermissionRequest',
] as const
/**
 * Reduces full settings to the part for the inbox. The helpers below work on complete settings,
 * but a reset must not return unrelated ones, which would then overwrite other resets when the
 * parts are merged.
 */
const pickInboxKeys = (settings: AppSettings): Partial<AppSettings> =>
  Object.fromEntries(INBOX_KEYS.map(key => [key, settings[key]]))

/**
 * The type requires a label for every mode, so a new mode can't be forgotten here.
 */
const MODE_LABELS: Record<InboxSourceMode, string> = {
  off: 'Off',
  inbox: 'Inbox',
  notify: '+ Notify',
  inherit: 'Inherit',
}
/**
 * Returns the values that belong to one category, always in the same order: the inbox switch, then
 * one value per notification. Comparing these lists tells whether this category differs from its
 * defaults. Comparing the whole settings would mark every category as soon as one had changed.
 */
function readCategory(settings: AppSettings, id: InboxCategory): unknown[] {
  // Usage has two settings of its own and no notification ids, so it must be handled before the
  // lookup by category.
  if (id === 'usage') return [settings.aiUsageInbox, settings.aiUsageSystemNotification]
  const general = buildNotificationOverrideFromDefaults(settings)
  // The ids are paths into the object of general values, and the same paths are used to write them
  // back on a reset.
  const notices = notificationCategories[id].notificationIds.map(path => getByPath(general, path))
  return [settings.inboxSources[id], ...notices]
}
/**
 * Puts one category back to its defaults and leaves the others as they are in `settings`. If
 * `scripts` and `checksFailed` are both off, resetting `scripts` turns on only that one, provided
 * that this is its default.
 */
function resetCategory(
  settings: AppSettings,
  defaults: AppSettings,
  id: InboxCategory,
): Partial<AppSettings> {
  const { aiUsageInbox, aiUsageSystemNotification } = defaults
  if (id === 'usage') return { aiUsageInbox, aiUsageSystemNotification }
  // Built from `defaults`, not from `settings`: these are the values to go back to, found under
  // the same paths as the current ones.
  const general = buildNotificationOverrideFromDefaults(defaults)
  // Copies the other sources first. The object replaces the whole setting later, so a source
  // missing here would be lost.
  const inboxSources = { ...settings.inboxSources, [id]: defaults.inboxSources[id] }
  // Each step takes the settings from the step before and returns new ones, so the notifications
  // add up. Starting from the copy with the new `inboxSources` carries that change into the result
  // as well.
  return pickInboxKeys(
    notificationCategories[id].notificationIds.reduce<AppSettings>(
      (current, path) => setNotificationDefault(current, path, getByPath(general, path) as boolean),
      { ...settings, inboxSources },
    ),
  )
}
/** Lists what projects have changed in their own notification settings. */
function listOwnModes(settings: AppSettings): { projectId: string; id: InboxCategory; mode: unknown }[] {
  // A project can occur in both objects, for its inbox sources and for its notifications. The set
  // keeps it from being listed twice.
  const projectIds = new Set([
    ...Object.keys(settings.inboxProjectSources),
    ...Object.keys(settings.notifications.projectOverrides),
  ])
  // Tries every category for every project and drops those that follow the general rules. A
  // category without a single clear mode isn't "inherit", so it stays in the list. With no changes
  // in projects the list is empty.
  return [...projectIds]
    .flatMap(projectId =>
      notificationCategoryIds.map(id => ({
        projectId,
        id,
        mode: getInboxSourceMode(settings, id, projectId),
      })),
    )
    .filter(({ mode }) => mode !== 'inherit')
}

/**
 * The category rows all list the same keys, because their values are spread over these settings.
 * That makes each of them a result when one of the keys is looked up, and only `read`, `reset` and
 * `summary` tell the categories apart.
 */
export const inboxEntries = (): SettingsSearchEntry[] => [
  ...notificationCategoryIds.map((id): SettingsSearchEntry => ({
    id: makeSettingsFieldId('inbox', id),
    tab: 'inbox',
    section: 'Rules',
    label: notificationCategories[id].label,
    description: notificationCategories[id].description,
    keywords: ['inbox', 'rules', 'notify', 'Off', 'Inbox', '+ Notify'],
    keys: [
      'aiUsageInbox',
      'aiUsageSystemNotification',
      'inboxSources',
      'notifications',
      'aiNotifyOnSessionComplete',
      'aiNotifyOnPermissionRequest',
    ],
    // `id` is fixed for each row here, so callers can treat it like a row with a setting of its
    // own.
    read: settings => readCategory(settings, id),
    reset: (settings, defaults) => resetCategory(settings, defaults, id),
    // Without a project, this asks for the general mode. No mode means that the switches of the
    // category don't add up to one of the known modes, which is shown as "Mixed".
    summary(settings) {
      const mode = getInboxSourceMode(settings, id)
      return mode ? MODE_LABELS[mode] : 'Mixed'
    },
  })),
  ...entryRows('inbox', 'Project overrides', [
    [
      'projects',
      'Project overrides',
      {
        keys: ['inboxProjectSources', 'notifications', 'projectNotificationInheritedRows'],
        read: listOwnModes,
        // Sets each listed category back to "inherit", project by project, each step building on
        // the last. General rules aren't touched, and the defaults aren't needed, because
        // following the general rules is the state to return to. With nothing listed, the current
        // values come back unchanged.
        reset: settings =>
          pickInboxKeys(
            listOwnModes(settings).reduce(
              (current, { projectId, id }) => setInboxSourceMode(current, id, 'inherit', projectId),
              settings,
            ),
          ),
      },
    ],
  ]),
]

/** Returns search words for a row with several switches. Each switch's name must find the row. */
const namesOf = (rows: readonly NotificationRow<unknown>[]) => rows.map(({ label }) => label)

/**
 * The rows for runs, pull requests and tasks each track one member of the `notifications` object,
 * so changing one doesn't mark the others. The AI and disk space rows take their keys from the
 * shared lists of switches, so a switch added there is found and tracked here too.
 */
export function notificationsEntries({
  settings,
  isRemoteControlClient,
}: SettingsSearchContext): SettingsSearchEntry[] {
  // Disk space and extensions need their feature to be on, and neither gets a row in a remote
  // control client.
  const isHere = (enabled: boolean) => enabled && !isRemoteControlClient
  // The order counts: a lookup for `notifications` returns runs, pull requests and tasks in this
  // order, and the first names the setting. "Events" is split into three calls so that the disk
  // space row can sit between pull requests and tasks.
  return [
    ...entryRows('notifications', null, [['permission', 'Desktop notifications']]),
    ...entryRows('notifications', 'Runs', [
      ['runs', 'Runs', settingMemberTracker('notifications', 'defaults')],
    ]),
    ...entryRows('notifications', 'Events', [
      [
        'ai-threads',
        'AI threads',
        { keys: aiNotificationRows.map(({ key }) => key), keywords: namesOf(aiNotificationRows) },
      ],
      [
        'agent-notifications',
        'Agent notifications',
        {
          keys: ['aiAgentNotifications'],
          description: 'Agents can notify you when something needs your attention',
        },
      ],
      [
        'pull-requests',
        'Pull requests',
        {
          ...settingMemberTracker('notifications', 'pullRequests'),
          keywords: namesOf(pullRequestNotificationRows),
        },
      ],
    ]),
    ...(isHere(settings.diskSpaceUi)
      ? entryRows('notifications', 'Events', [
          [
            'disk-space',
            'Disk space',
            {
              keys: diskSpaceNotificationRows.map(({ key }) => key),
              keywords: namesOf(diskSpaceNotificationRows),
            },
          ],
        ])
      : []),
    ...entryRows('notifications', 'Events', [
      [
        'tasks',
        'Tasks',
        { ...settingMemberTracker('notifications', 'tasks'), keywords: namesOf(taskNotificationRows) },
      ],
    ]),
    ...(isHere(settings.extensionsEnabled)
      ? entryRows('notifications', 'Extensions', [['extensions', 'Extensions']])
      : []),
  ]
}
