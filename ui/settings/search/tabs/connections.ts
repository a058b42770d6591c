/*
 * Builds the search rows for integrations, remote control and extensions. Most are fixed, but each
 * remote control permission gets a row from the shared catalog, so a permission added there
 * becomes searchable without a change here.
 */
import {
  remoteControlPermissionCatalog,
  remoteControlPermissionGroups,
} from '@shared/remote-control/permissions.ts'
import {
  makeSettingsFieldId,
  settingMemberTracker,
  type SettingsSearchContext,
  type SettingsSearchEntry,
} from '../entry.ts'
import { entryRows } from '../entry-rows.ts'

export const integrationsEntries = (): SettingsSearchEntry[] => [
  ...entryRows('integrations', 'Accounts', [
    ['accounts', 'Add account'],
    ['github', 'GitHub'],
  ]),
  ...entryRows('integrations', 'Pull requests', [
    [
      'pull-request-polling',
      'Check for pull request activity',
      { keys: ['pullRequestPollIntervalMinutes'], unit: 'min' },
    ],
  ]),
]

/**
 * All permissions live in one settings object, so each row tracks only its own member of it. The
 * name of the group is a keyword: searching for it lists the permissions in that group.
 */
export const remoteControlEntries = (): SettingsSearchEntry[] => [
  ...entryRows('remote-control', null, [['connection', 'Connection']]),
  ...entryRows('remote-control', 'Allowed actions', [['permissions', 'Allowed actions']]),
  ...remoteControlPermissionCatalog.map(({ key, group, label, description }) => ({
    id: makeSettingsFieldId('remote-control', key),
    tab: 'remote-control',
    section: 'Allowed actions',
    label,
    description,
    keywords: [remoteControlPermissionGroups[group]],
    ...settingMemberTracker('remoteControlPermissions', key),
  })),
  ...entryRows('remote-control', 'Project browsing', [
    ['base-directory', 'Browse projects from', 'remoteControlBaseDirectory'],
  ]),
]

/**
 * The condition is repeated here because the registry can also collect rows without checking which
 * pages are visible.
 */
export const extensionsEntries = ({
  settings,
  isRemoteControlClient,
}: SettingsSearchContext): SettingsSearchEntry[] =>
  settings.extensionsEnabled && !isRemoteControlClient
    ? entryRows('extensions', null, [['installed', 'Installed extensions']])
    : []
