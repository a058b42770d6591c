// Labels and search words for the settings pages General, Terminal, Git, Workspace templates, Global variables and Disk space.
import { hasTerminalBlocks } from '@/platform/host-system.ts'
import { diskSpaceEcosystems } from '../../disk-space-ecosystems.ts'
import {
  ARTIFACT_OPEN_MODE_OPTIONS,
  EXPLORER_AUTO_REVEAL_OPTIONS,
  GLANCE_PROMOTE_TARGETS,
  terminalLinkEditorOptions,
} from '../../setting-options.ts'
import { PANE_TEMPLATE_KINDS, TEMPLATE_APPLY_MODES } from '../../values/pane-policies.ts'
import { isMacPlatform } from '../../shortcuts/binding-text.ts'
import {
  makeSettingsFieldId,
  settingMemberTracker,
  type SettingsSearchContext,
  type SettingsSearchEntry,
} from '../entry.ts'
import { entryRows } from '../entry-rows.ts'

export function generalEntries({ isRemoteControlClient }: SettingsSearchContext): SettingsSearchEntry[] {
  const startup = entryRows('general', 'Startup', [
    [
      'launch-at-login',
      'Launch at login',
      {
        keys: ['launchAtLogin'],
        description: 'Open Orvo automatically after you sign in.',
        keywords: ['autostart', 'boot'],
      },
    ],
    [
      'rescan-script-manifests',
      'Rescan script manifests on change',
      {
        keys: ['autoRescanProjectScripts'],
        description: 'package.json · Cargo.toml · Makefile',
        keywords: ['watch', 'scan', 'scripts'],
      },
    ],
  ])
  return [
    ...entryRows('general', null, [['settings-file', 'Export or import settings', { keywords: ['backup'] }]]),
    ...(isRemoteControlClient ? [] : startup),
    ...entryRows('general', 'Glance', [
      [
        'glance-enabled',
        'Glance overlay',
        {
          keys: ['glanceEnabled'],
          description: 'Peek at a pane in a floating overlay without changing your workspace.',
          keywords: ['preview', 'popup'],
        },
      ],
      [
        'glance-click',
        'A click opens panes in',
        {
          keys: ['glanceByDefault'],
          description: `${isMacPlatform() ? 'Option-click' : 'Alt+click'} does the other one.`,
          keywords: ['workspace'],
        },
      ],
      [
        'glance-expand',
        'Expand button',
        { keys: ['glancePromoteTarget'], options: GLANCE_PROMOTE_TARGETS, keywords: ['promote'] },
      ],
    ]),
    ...entryRows('general', 'Explorer', [
      [
        'explorer-visible-items',
        'Items shown per list',
        {
          keys: ['explorerDefaultVisibleItems'],
          description: 'Package and script lists show this many before "Show all".',
          unit: 'items',
        },
      ],
      [
        'explorer-auto-reveal',
        'Auto reveal',
        {
          keys: ['explorerAutoReveal'],
          description: "Scroll the Explorer to the focused pane's row.",
          options: EXPLORER_AUTO_REVEAL_OPTIONS,
          keywords: ['follow', 'sync'],
        },
      ],
      [
        'explorer-tabs',
        'Explorer tabs',
        {
          keys: ['explorerPanelLayout'],
          description: 'Choose which Project Explorer tabs appear and in what order.',
          keywords: ['reorder', 'hide', 'trees'],
        },
      ],
    ]),
    ...entryRows('general', 'Artifacts', [
      [
        'artifact-open',
        'Open artifact',
        { keys: ['artifactOpenMode'], options: ARTIFACT_OPEN_MODE_OPTIONS, keywords: ['library'] },
      ],
      [
        'recent-artifacts',
        'Recent artifacts',
        { keys: ['libraryRecentArtifactCount'], keywords: ['library'] },
      ],
    ]),
  ]
}

/** Settings for terminals whose commands are shown as blocks. */
const OF_BLOCKS = ['terminal.block-terminal', 'terminal.fold-live-line']
export const terminalEntries = (): SettingsSearchEntry[] => [
  ...entryRows('terminal', 'Output', [
    [
      'block-terminal',
      'Block terminal',
      { keys: ['terminalBlocksEnabled'], keywords: ['commands', 'raw', 'shell'] },
    ],
    [
      'screen-reader',
      'Screen reader support',
      {
        keys: ['terminalScreenReader'],
        description: 'Lines of the plain terminal can be read and new ones are announced.',
        keywords: ['accessibility', 'blind', 'speech', 'braille'],
      },
    ],
    [
      'scrollback',
      'Scrollback',
      {
        keys: ['terminalScrollbackLines'],
        description: 'For scripts and the plain terminal. Older output is hidden past this.',
        unit: 'lines',
        keywords: ['history', 'buffer'],
      },
    ],
    [
      'fold-live-line',
      'Show the last line of folded running commands',
      { keys: ['terminalFoldLiveLine'], keywords: ['collapse', 'output'] },
    ],
  ]).filter(({ id }) => hasTerminalBlocks() || !OF_BLOCKS.includes(id)),
  ...entryRows('terminal', 'Keyboard', [
    [
      'ctrl-keys',
      'Ctrl+letter keys in a terminal',
      {
        keys: ['terminalShellCtrlKeys'],
        description: 'Who gets a key that the shell and an Orvo shortcut both use.',
        summary: ({ terminalShellCtrlKeys }) => (terminalShellCtrlKeys ? 'Shell' : 'Orvo'),
        keywords: ['readline', 'control', 'shortcut'],
      },
    ],
  ]),
  ...entryRows('terminal', 'Links', [
    [
      'link-editor',
      'File links open with',
      { keys: ['terminalLinkEditor'], options: terminalLinkEditorOptions, keywords: ['editor', 'IDE'] },
    ],
  ]),
  ...entryRows('terminal', 'Public tunnels', [
    [
      'cloudflared-path',
      'Cloudflared executable path',
      { keys: ['cloudflaredExecutablePath'], keywords: ['tunnel', 'binary'] },
    ],
    [
      'tunnel-grace-period',
      'Tunnel grace period',
      {
        keys: ['cloudflareTunnelGracePeriodSeconds'],
        description:
          'How long a tunnel waits for its script to listen again after a restart. 0 drops the tunnel as soon as the script exits.',
        unit: 's',
      },
    ],
  ]),
]

export const gitEntries = (): SettingsSearchEntry[] => [
  ...entryRows('git', 'Remotes', [
    [
      'auto-fetch',
      'Fetch in the background',
      {
        keys: ['gitAutoFetchEnabled', 'gitAutoFetchIntervalMinutes'],
        description: 'All Git projects',
        keywords: ['pull', 'remote', 'interval'],
      },
    ],
  ]),
  ...entryRows('git', 'Panes', [
    ['diff-layout', 'Diff layout', { keys: ['gitDiffViewMode'], keywords: ['unified', 'split'] }],
    ['reuse-pane', 'Opening a Git pane', 'gitReuseProjectPane'],
    [
      'max-recent-commits',
      'Commits listed in the Explorer',
      {
        keys: ['gitMaxRecentCommits'],
        description: "Recent commits shown under each project's Git section.",
      },
    ],
    [
      'show-more-commits',
      '“Show more commits” row',
      {
        keys: ['gitShowMoreCommitsRow'],
        description: 'Ends the commit list with a row that opens the full commit graph.',
      },
    ],
  ]),
  ...entryRows('git', 'Folders', [
    ['clone-directory', 'Clone into', { keys: ['gitCloneParentDirectory'], keywords: ['folder'] }],
    [
      'worktree-directory',
      'Create worktrees in',
      { keys: ['gitWorktreeParentDirectory'], keywords: ['folder'] },
    ],
  ]),
  ...entryRows('git', 'Environments', [
    [
      'archive-threads-on-removal',
      'Archive threads when their environment is merged or deleted',
      'gitArchiveThreadsOnEnvRemoval',
    ],
  ]),
  ...entryRows('git', 'Copy into new worktrees', [
    [
      'copy-patterns',
      'Worktree copy patterns',
      { keys: ['gitWorktreeCopyPatterns'], markerless: true, keywords: ['.env', 'glob'] },
    ],
  ]),
]

export const templatesEntries = (): SettingsSearchEntry[] => [
  ...entryRows('templates', null, [
    ['default-for', 'Default for'],
    ['global-default', 'Global default'],
  ]),
  ...entryRows('templates', 'When to apply', [
    [
      'behavior',
      'When a project has a default',
      { keys: ['defaultWorkspaceTemplateBehavior'], options: TEMPLATE_APPLY_MODES },
    ],
    ['never-apply', 'Never apply in'],
  ]),
  ...PANE_TEMPLATE_KINDS.map(([kind, label, description]) => ({
    id: makeSettingsFieldId('templates', kind, 'apply-'),
    tab: 'templates',
    section: 'When to apply',
    label,
    description,
    ...settingMemberTracker('defaultWorkspaceTemplatePanePolicies', kind),
  })),
]

export const globalVariablesEntries = (): SettingsSearchEntry[] =>
  entryRows('global-variables', null, [
    [
      'variables',
      'Global variables',
      { keys: ['globalVariables'], markerless: true, keywords: ['environment', 'env', 'secret'] },
    ],
  ])

export function diskSpaceEntries({
  settings,
  isRemoteControlClient,
}: SettingsSearchContext): SettingsSearchEntry[] {
  if (!settings.diskSpaceUi || isRemoteControlClient) return []
  return [
    ...entryRows('disk-space', 'When work finishes', [
      [
        'clean-on-finish',
        'Clean build output when a worktree finishes',
        { keys: ['diskSpaceCleanOnFinish'], description: 'Worktree and branch stay' },
      ],
      ['clean-on-finish-keep', 'Keep build output for', 'diskSpaceCleanOnFinishKeepHours'],
      [
        'remove-finished-worktrees',
        'Remove finished worktrees',
        {
          keys: ['diskSpaceRemoveFinishedWorktrees'],
          description:
            'On by default since 2026-11-08. Only app-created worktrees that are finished, clean, not in use, not kept, and fully merged into their target branch or a merged pull request',
        },
      ],
      ['remove-finished-keep', 'Keep finished worktrees for', 'diskSpaceRemoveFinishedKeepHours'],
    ]),
    ...entryRows('disk-space', 'Disk-pressure sweeper', [
      ['sweeper', 'Disk-pressure sweeper', 'diskSpaceSweeper'],
      ['check-interval', 'Check free space every', 'diskSpaceCheckIntervalMinutes'],
      ['soft-threshold', 'Soft threshold', { keys: ['diskSpaceSoftPercent', 'diskSpaceSoftCapGb'] }],
      [
        'soft-idle',
        'Soft cleanup idle window',
        { keys: ['diskSpaceSoftIdleHours'], description: 'Cleans output in finished worktrees' },
      ],
      ['hard-threshold', 'Hard threshold', { keys: ['diskSpaceHardPercent', 'diskSpaceHardCapGb'] }],
      [
        'hard-idle',
        'Hard cleanup idle window',
        {
          keys: ['diskSpaceHardIdleMinutes'],
          description: 'Cleans output in any worktree when nothing is using it',
        },
      ],
    ]),
    ...entryRows('disk-space', 'Prevention', [
      [
        'warn-below',
        'Warn before starting a task below',
        { keys: ['diskSpaceWarnBelowGb'], description: 'Also blocks new worktrees under the hard threshold' },
      ],
      [
        'shared-cargo-target',
        'Shared Cargo target dir',
        {
          keys: ['diskSpaceSharedCargoTarget'],
          description:
            'Sets CARGO_TARGET_DIR per project. Concurrent Cargo builds wait for the same target lock.',
        },
      ],
      [
        'worktree-cap',
        'Cap build output per worktree',
        { keys: ['diskSpaceWorktreeCap'], description: 'Over the cap, oldest idle output is cleaned first' },
      ],
      ['worktree-cap-gb', 'Build output cap', 'diskSpaceWorktreeCapGb'],
      [
        'reflink-copy',
        'Copy worktree files with reflinks',
        {
          keys: ['diskSpaceReflinkCopy'],
          description: 'btrfs, XFS, APFS, ReFS. Falls back to a normal copy',
        },
      ],
    ]),
    ...entryRows('disk-space', 'Display', [
      [
        'rail-button',
        'Rail button',
        {
          keys: ['diskSpaceRailButton'],
          options: [
            { value: 'whenLow', label: 'When low' },
            { value: 'always', label: 'Always' },
          ],
        },
      ],
      ['notifications', 'Low-space notifications'],
    ]),
    ...entryRows('disk-space', 'Project build files', [
      [
        'project-build',
        'List unused build files in projects',
        {
          keys: ['diskSpaceProjectBuild'],
          description:
            'node_modules, target, .next and other rebuildable folders nobody touched recently. Deleted only when you ask.',
        },
      ],
      ['project-build-idle', 'Unused after', 'diskSpaceProjectBuildIdleDays'],
      ['project-build-kinds', 'Project build folder kinds', 'diskSpaceProjectBuildExcludedKinds'],
      [
        'project-build-projects',
        'Projects included in build file scans',
        'diskSpaceProjectBuildExcludedProjects',
      ],
    ]),
    ...entryRows('disk-space', 'Rebuildable output', [
      ['custom-patterns', 'Custom patterns', 'diskSpaceCustomPatterns'],
      ['never-touch', 'Never touch', 'diskSpaceNeverTouch'],
      ...diskSpaceEcosystems.map(
        ({ key, label, rule }) =>
          [key, label, { description: rule, ...settingMemberTracker('diskSpaceEcosystems', key) }] as const,
      ),
    ]),
    ...entryRows('disk-space', 'External build output', [
      ['external-allowlist', 'Allowed external folders', 'diskSpaceExternalAllowlist'],
    ]),
  ]
}
