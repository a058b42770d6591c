import { windowControlStyleOptions, windowControlsVisibilityOptions } from '../../setting-options.ts'
import { settingMemberTracker, type SettingsSearchContext, type SettingsSearchEntry } from '../entry.ts'
import { entryRows } from '../entry-rows.ts'

export const labsEntries = ({ isRemoteControlClient }: SettingsSearchContext): SettingsSearchEntry[] => [
  ...(isRemoteControlClient
    ? []
    : entryRows('labs', 'Experiments', [
        [
          'extensions',
          'Extensions',
          {
            keys: ['extensionsEnabled'],
            description: 'Install local sandboxed extensions with approved permissions.',
          },
        ],
        [
          'extensions-developer-mode',
          'Extension developer mode',
          { keys: ['extensionsDeveloperMode'], description: 'Link local extension build folders.' },
        ],
        [
          'pipelines-rail',
          'Builds and deployments rail buttons',
          {
            keys: ['pipelinesRail'],
            description: 'Show builds and deployments from every source in two rail buttons.',
            markerless: true,
          },
        ],
      ])),
  ...entryRows('labs', 'Experiments', [
    [
      'mobile-preview',
      'Mobile shell preview',
      {
        keys: ['mobilePreview'],
        description: 'Render the mobile shell in a phone-sized frame.',
        markerless: true,
      },
    ],
    [
      'acp-v2',
      'ACP v2',
      {
        keys: ['acpV2'],
        description:
          'Talk to Claude and Codex over ACP v2. Off keeps every agent on v1. Verified live with Claude only; Codex is untested.',
        markerless: true,
      },
    ],
    [
      'disk-space',
      'Disk space',
      {
        keys: ['diskSpaceUi'],
        description: 'Monitor free space and clean rebuildable output.',
        markerless: true,
      },
    ],
  ]),
  ...entryRows('labs', 'Window', [
    [
      'window-controls',
      'Window controls',
      { keys: ['windowControlMode'], options: windowControlStyleOptions },
    ],
    [
      'window-buttons',
      'Window buttons',
      {
        keys: ['windowControlVisibility'],
        description: 'Auto hides minimize and maximize on Linux, matching the GNOME default.',
        options: windowControlsVisibilityOptions,
      },
    ],
  ]),
  ...entryRows('labs', 'Performance', [
    ['inactive-tab-cache', 'Inactive tabs kept in memory', { keys: ['inactiveTabCacheSize'], unit: 'tabs' }],
    ['library-cleanup', 'Library cleanup'],
  ]),
]

export function updatesEntries({ settings }: SettingsSearchContext): SettingsSearchEntry[] {
  const { provider } = settings.updates
  const member = (name: string) => settingMemberTracker('updates', name)
  return [
    ...entryRows('updates', null, [['status', 'Updates']]),
    ...entryRows('updates', "What's new", [['release-notes', "What's new"]]),
    ...entryRows('updates', 'Updates', [
      ['enabled', 'Check for updates', member('enabled')],
      ['interval', 'Check interval', { ...member('checkIntervalHours'), unit: 'hours' }],
    ]),
    ...entryRows('updates', 'Advanced', [
      ['provider', 'Source', member('provider')],
      ...(provider === 'generic' ? [['url', 'Feed URL', member('url')] as const] : []),
      ...(provider === 'github'
        ? [['owner', 'Owner', member('owner')] as const, ['repo', 'Repository', member('repo')] as const]
        : []),
    ]),
  ]
}

export const logsEntries = (): SettingsSearchEntry[] => entryRows('logs', null, [['entries', 'Logs']])
