import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { getDesktopWindowBridge } from '@/settings/window-controls.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { useColorScheme } from '@/store/settings/useColorScheme.ts'
import { dispatchShortcutAction } from '../../shortcuts/dispatcher.ts'
import type { PaletteSource } from '../palette-groups.ts'
import type { PaletteGroup, PaletteItem } from '../palette-item.ts'

type Entry = [
  key: string,
  label: string,
  description: string,
  icon: string,
  keywords: string,
  onSelect: () => unknown,
  extra?: { command?: string; disabled?: boolean },
]

/** The application's own commands. */
export function buildSystemGroups({ store, kbds }: PaletteSource): PaletteGroup[] {
  const { state } = store
  const { explorerCollapsed, toggleExplorerCollapsed } = useExplorerPaneLayout()
  const { preference } = useColorScheme()
  const bridge = getDesktopWindowBridge()
  const { about } = getActivePlatformAdapter()
  const command = (id: string) => () => dispatchShortcutAction(id)

  const build = (entries: readonly Entry[]): PaletteItem[] =>
    entries.map(([key, label, description, icon, keywords, onSelect, extra]) => ({
      id: `system:${key}`,
      label,
      description,
      icon: `i-lucide-${icon}`,
      kbds: extra?.command ? kbds(extra.command) : undefined,
      disabled: extra?.disabled,
      fields: { context: keywords },
      onSelect,
    }))

  const schemes = (['dark', 'light', 'system'] as const)
    .filter(scheme => scheme !== preference.value)
    .map((scheme): Entry => [
      `use-${scheme}-theme`,
      `Use ${scheme} theme`,
      scheme === 'system'
        ? 'Follow the colour scheme of the system'
        : `Paint the window in ${scheme} colours`,
      { dark: 'moon', light: 'sun', system: 'monitor' }[scheme],
      'theme color scheme appearance mode',
      () => (preference.value = scheme),
    ])
  const panels: Entry[] = store.explorerPanels.value.includes('activity')
    ? [
        [
          'open-activity-panel',
          'Open Activity panel',
          'Switch the project explorer to everything still running',
          'activity',
          'activity running processes explorer panel',
          command('focusExplorerActivityTree'),
          { command: 'focusExplorerActivityTree' },
        ],
      ]
    : []
  const system: Entry[] = [
    [
      'add-project',
      'Add project…',
      'Open a folder',
      'folder-plus',
      'add project folder open new',
      () => store.openAddProject(),
    ],
    [
      'open-settings',
      'Open settings',
      'Open the settings window',
      'settings',
      'settings preferences config keyboard shortcuts',
      () => store.openSettings(),
      { command: 'openSettings' },
    ],
    [
      'new-workspace',
      'Create workspace',
      'Open a fresh workspace tab',
      'plus',
      'new workspace tab create',
      () => store.newWorkspace(),
      { command: 'newWorkspace' },
    ],
    [
      'new-terminal',
      'New terminal in active tab',
      'Open a shell beside what is shown',
      'terminal',
      'terminal shell pane new',
      store.newTerminalInActiveTab,
      { command: 'newTerminalInActiveTab', disabled: !state.data.projects.length },
    ],
    [
      'run-command',
      'Run a command…',
      'Keep a command on a pane of its own',
      'square-terminal',
      'custom script run command pane',
      store.createCustomScriptInActiveTab,
    ],
    [
      'save-dashboard',
      'Save as dashboard…',
      'Keep the layout of the active tab',
      'layout-dashboard',
      'dashboard save layout workspace',
      store.promptSaveDashboard,
      { disabled: !store.activeTab.value?.root },
    ],
    [
      'toggle-explorer-pane',
      `${explorerCollapsed.value ? 'Show' : 'Hide'} explorer`,
      'Collapse or restore the left Explorer pane',
      explorerCollapsed.value ? 'panel-left' : 'panel-right',
      'explorer sidebar toggle',
      toggleExplorerCollapsed,
      { command: 'toggleExplorer' },
    ],
    ...panels,
    [
      'split-right',
      'Split horizontally',
      'Add an empty pane to the right',
      'square-split-horizontal',
      'split pane right',
      command('splitPaneRight'),
      { command: 'splitPaneRight' },
    ],
    [
      'split-down',
      'Split vertically',
      'Add an empty pane below',
      'square-split-vertical',
      'split pane down',
      command('splitPaneDown'),
      { command: 'splitPaneDown' },
    ],
    [
      'fullscreen-pane',
      'Toggle pane fullscreen',
      'Let the pane fill the window',
      'maximize-2',
      'fullscreen zoom pane maximize',
      command('togglePaneFullscreen'),
      { command: 'togglePaneFullscreen' },
    ],
    [
      'close-pane',
      'Close pane',
      'What runs in it runs on',
      'x',
      'close pane',
      command('closeCurrentPane'),
      { command: 'closeCurrentPane' },
    ],
    [
      'search-terminal',
      'Search in terminal',
      'Find text in the output of the pane',
      'search',
      'find search terminal output',
      command('openTerminalSearch'),
      { command: 'openTerminalSearch' },
    ],
    [
      'clear-terminal',
      'Clear terminal',
      'Forget the output of the pane',
      'eraser',
      'clear terminal output',
      command('clearTerminal'),
      { command: 'clearTerminal' },
    ],
    [
      'navigate-back',
      'Go back',
      'Return to the previous workspace or pane tab',
      'arrow-left',
      'back history navigation',
      store.navigateBack,
      { command: 'navigateBack', disabled: !store.canNavigateBack() },
    ],
    [
      'navigate-forward',
      'Go forward',
      'Return to the next workspace or pane tab',
      'arrow-right',
      'forward history navigation',
      store.navigateForward,
      { command: 'navigateForward', disabled: !store.canNavigateForward() },
    ],
    [
      'undo-workspace-edit',
      'Undo workspace edit',
      'Revert the last tab, pane or layout change',
      'undo-2',
      'undo revert layout',
      store.undo,
      { command: 'undo', disabled: !store.canUndo.value },
    ],
    [
      'redo-workspace-edit',
      'Redo workspace edit',
      'Reapply the last undone tab, pane or layout change',
      'redo-2',
      'redo layout',
      store.redo,
      { command: 'redo', disabled: !store.canRedo.value },
    ],
    [
      'close-current-tab',
      'Close current tab',
      'Close the currently active workspace tab',
      'x',
      'close tab workspace',
      store.closeCurrentTab,
      { command: 'closeCurrentTab' },
    ],
    [
      'run-all-in-active-tab',
      'Run all panes in active tab',
      'Start every runnable pane in the current tab',
      'play',
      'run start all',
      store.runAllInActiveTab,
      { command: 'runAllInActiveTab' },
    ],
    [
      'restart-all-in-active-tab',
      'Restart all panes in active tab',
      'Restart every runnable pane in the current tab',
      'rotate-cw',
      'restart all',
      store.restartAllInActiveTab,
      { command: 'restartAllInActiveTab' },
    ],
    [
      'stop-all-in-active-tab',
      'Stop all panes in active tab',
      'Stop every running pane in the current tab',
      'square',
      'stop kill all',
      store.stopAllInActiveTab,
      { command: 'stopAllInActiveTab' },
    ],
    ...schemes,
    [
      'kill-process-on-port',
      'Kill process on port...',
      'Stop the TCP listener bound to a local port',
      'circle-off',
      'kill process port listener tcp',
      store.openKillProcessOnPortDialog,
    ],
  ]
  const host: Entry[] = bridge
    ? [
        [
          'toggle-devtools',
          'Toggle developer tools',
          'Inspect the app window',
          'bug',
          'developer tools inspect debug',
          () => bridge.toggleDevTools(),
          { command: 'toggleDevTools' },
        ],
        [
          'quit',
          'Quit Orvo',
          'Scripts end with it',
          'power',
          'quit exit close',
          () => bridge.quit(),
          { command: 'quitApp' },
        ],
      ]
    : []
  const help: Entry[] = about
    ? [
        [
          'about',
          'About Orvo',
          'Version and diagnostics',
          'info',
          'about version diagnostics help',
          about.open,
        ],
      ]
    : []
  return [
    { id: 'system', label: 'System', items: build([...system, ...host]) },
    { id: 'help', label: 'Help', items: build(help) },
  ]
}
