/*
 * Gathers the general commands of the app into palette items. `buildSystemItems` calls one builder
 * per area, and these use the store, the platform and the color scheme to decide which commands
 * are on offer and how they are worded. The result is a snapshot: labels, disabled states and the
 * focused terminal are those at the time of the call, while the handlers run later. Some handlers
 * go through the shortcut dispatcher, others call the store directly. History and tab commands are
 * wrapped, so that the workspace is shown before they act.
 */
import type { ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import type { TerminalCommandHistoryScope } from '@shared/contract/terminal-prompt.ts'
import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { getActivePlatformAdapter, invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { getDesktopWindowBridge } from '@/settings/window-controls.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { useColorScheme } from '@/store/settings/useColorScheme.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { dispatchShortcutAction } from '../../shortcuts/dispatcher.ts'
import { showWorkspace } from '../../shortcuts/shortcut-target.ts'
import { getPaletteDialogs } from '../palette-dialogs.ts'
import { buildSystemPaletteItem, type CommandPaletteItem, type PaletteSource } from '../palette-item.ts'

/**
 * The parts of a command that decide how it looks and which typed words find it.
 */
interface Look {
  icon: string
  keywords: string | readonly string[]
  /** Words of which the person must type one to find the command. */
  onlyFor?: string
}
/**
 * A command before it becomes a palette item. It holds the id of a shortcut, not its keys;
 * `buildSystemItems` looks up the keys at the end.
 */
interface SystemCommand extends Look {
  id: string
  label: string
  description?: string
  /** The command whose shortcut is shown beside the item. */
  command?: ShortcutCommandId
  /**
   * Set when the list is built, so it doesn't follow later changes until the list is built again.
   */
  disabled?: boolean
  /**
   * Optional work apart from the choice itself. The disk space command loads its module here.
   */
  prepare?: () => void
  /**
   * The result may be a promise, as with the disk space and history clearing commands, so wrappers
   * must return it.
   */
  onSelect: () => unknown
}

/**
 * Joins the lists of all areas in a fixed order and converts them in one place. A new builder must
 * be added here, and inside the wrapped part if its commands act on the visible workspace.
 */
export function buildSystemItems({ kbds, store }: PaletteSource): CommandPaletteItem[] {
  const commands: SystemCommand[] = [
    ...viewCommands(store),
    ...applicationCommands(store),
    ...explorerCommands(store),
    ...[...historyCommands(store), ...tabCommands(store)].map(item => ({
      ...item,
      // Replaces the handler of the copy, while `item` still holds the original one. The workspace
      // must be shown first, because these commands act on its tabs and panes. Returning the
      // result keeps a promise visible to the caller.
      onSelect() {
        showWorkspace(store)
        return item.onSelect()
      },
    })),
    ...themeCommands(),
    ...toolCommands(store),
  ]
  // `command` is taken out, since the item gets the keys in its place. The other fields, such as
  // `onlyFor` and `prepare`, are passed on unchanged.
  return commands.map(({ command, ...shown }) =>
    buildSystemPaletteItem({ ...shown, kbds: command ? kbds(command) : undefined }),
  )
}

/**
 * Each row holds the channel, the name, the icon and the keywords, in the order in which
 * `viewCommands` unpacks them. `as const` keeps the channels as literal types for the calls to the
 * store.
 */
const PIPELINES = [
  ['ci', 'Builds', 'hammer', 'ci builds workflow runs checks pipelines status'],
  ['cd', 'Deployments', 'rocket', 'cd deployments releases environments pipelines status'],
] as const
/** Lists commands that open the views of the side column, even if their buttons are hidden. */
function viewCommands(store: Velmora): SystemCommand[] {
  // Built in any case, but listed only if the inbox is enabled.
  const inbox: SystemCommand = {
    id: 'open-inbox',
    label: 'Open inbox',
    icon: 'inbox',
    keywords: 'inbox needs you unread updates triage notifications',
    command: 'openInbox',
    onSelect: () => store.setInboxOpen(true),
  }
  const disk: SystemCommand = {
    id: 'disk-space',
    label: 'Disk space',
    icon: 'hard-drive',
    keywords: 'disk space storage cleanup reclaim worktrees',
    // Loading ahead is optional, so a failure is ignored here. `onSelect` imports the module
    // itself and doesn't depend on this step having run.
    prepare: () => void import('@/store/disk-space/disk-space-area.ts').catch(() => {}),
    async onSelect() {
      // If `prepare` has already loaded the module, the import gives the same instance without
      // loading it again. A failure here isn't caught and rejects the returned promise.
      const { useDiskSpace } = await import('@/store/disk-space/disk-space-area.ts')
      useDiskSpace().openDiskSpace()
    },
  }
  // The conditions are checked each time the list is built. Disk space needs both its setting and
  // a client that isn't a remote control.
  return [
    ...(store.inboxEnabled.value ? [inbox] : []),
    ...PIPELINES.filter(([channel]) => store.pipelinesPanelAvailable(channel)).map(
      ([channel, name, icon, keywords]): SystemCommand => ({
        id: `open-pipelines-${channel}`,
        label: `Open ${name}`,
        icon,
        keywords,
        onSelect: () => store.openPipelinesPanel(channel),
      }),
    ),
    ...(store.state.settings.diskSpaceUi && !isRemoteControlClient() ? [disk] : []),
  ]
}

/**
 * Lists commands for the app as a whole. Those that need a dialog or a platform feature are left
 * out where it doesn't exist, rather than shown as disabled.
 */
function applicationCommands(store: Velmora): SystemCommand[] {
  const dialogs = getPaletteDialogs()
  // The handlers are taken straight from the dialogs object, so without one there is nothing to
  // call and both commands are dropped.
  const settingsFiles: SystemCommand[] = dialogs
    ? [
        {
          id: 'export-settings',
          label: 'Export settings…',
          description: 'Save your settings to a JSON file',
          icon: 'download',
          keywords: 'settings preferences export backup save json file share',
          onSelect: dialogs.exportSettings,
        },
        {
          id: 'import-settings',
          label: 'Import settings…',
          description: 'Apply settings from a JSON file',
          icon: 'upload',
          keywords: 'settings preferences import restore load json file',
          onSelect: dialogs.importSettings,
        },
      ]
    : []
  return [
    {
      id: 'add-project',
      label: 'Add project…',
      description: 'Open a folder or clone a repository',
      icon: 'folder-plus',
      keywords: 'add project folder open clone repository new',
      onSelect: () => store.openAddProject(),
    },
    ...(getActivePlatformAdapter().browserView
      ? [
          {
            id: 'open-browser',
            label: 'Open browser',
            description: 'Open a browser pane in the current workspace',
            icon: 'globe',
            keywords: 'new browser web page url localhost preview',
            // The binding is created when the command is chosen, so choosing it twice doesn't
            // share one binding between two panes.
            onSelect: () =>
              store.openPane({ binding: createBrowserBinding(), placement: { mode: 'activeTab' } }),
          },
        ]
      : []),
    {
      id: 'open-settings',
      label: 'Open settings',
      description: 'Open the settings window',
      icon: 'settings',
      keywords: 'settings preferences config keyboard shortcuts',
      command: 'openSettings',
      onSelect: () => store.openSettings(),
    },
    ...settingsFiles,
    {
      id: 'new-workspace',
      label: 'Create workspace',
      description: 'Open a fresh workspace tab',
      icon: 'plus',
      keywords: ['new tab', 'workspace create'],
      command: 'newWorkspace',
      onSelect: () => store.newWorkspace(),
    },
    {
      id: 'capture-annotated-screenshot',
      label: 'Capture annotated screenshot',
      description: 'Capture a screenshot, annotate it, and stage it for the next AI prompt',
      icon: 'camera',
      keywords: 'screenshot capture screen annotate image picture',
      command: 'captureAnnotatedScreenshot',
      // Dispatches the same id whose keys are shown beside the item, so the two must be changed
      // together.
      onSelect: () => dispatchShortcutAction('captureAnnotatedScreenshot'),
    },
    {
      id: 'open-overview-map',
      label: 'Open overview map',
      description: 'See every tab and pane on a zoomable map',
      icon: 'layout-grid',
      keywords: 'overview map expose zoom tabs panes grid all',
      command: 'toggleOverviewMap',
      onSelect: () => dispatchShortcutAction('toggleOverviewMap'),
    },
  ]
}

/**
 * `panel` decides whether the entry is listed, and `command` is both the shortcut shown and the
 * action dispatched. The other fields go into the item as they are.
 */
const PANELS = [
  {
    panel: 'activity',
    id: 'open-activity-panel',
    label: 'Open Activity panel',
    description: 'Switch the project explorer to everything still running',
    icon: 'activity',
    keywords: 'activity running detached terminals shells scripts ai threads automations stop explorer panel',
    command: 'focusExplorerActivityTree',
  },
  {
    panel: 'scripts',
    id: 'open-scripts-panel',
    label: 'Open Scripts panel',
    description: 'Switch the project explorer to project scripts',
    icon: 'terminal',
    keywords: ['run', 'scripts packages npm cargo make explorer panel'],
    command: 'focusExplorerScriptsTree',
  },
] as const
/**
 * The views that can be pinned, each with the name used in its label.
 */
const SHELF_VIEWS = [
  ['ai', 'Orvo AI pane'],
  ['gettingStarted', 'Getting started'],
] as const
/**
 * Lists a command to pin or unpin each available view, and before them one that shows or hides the
 * AI view if that is available.
 */
function railCommands(store: Velmora): SystemCommand[] {
  const shelf = SHELF_VIEWS.filter(([view]) => store.isRailViewAvailable(view)).map(
    ([view, name]): SystemCommand => {
      // Read once, so that label, icon and handler agree. If the pin changes while the list is
      // open, the command still does what its label says.
      const isPinned = store.isRailViewPinned(view)
      return {
        id: `toggle-pin-${view}`,
        label: isPinned ? `Remove ${name} from shelf` : `Pin ${name} to shelf`,
        description: '',
        icon: isPinned ? 'pin-off' : 'pin',
        keywords: 'pin unpin pinned shelf side panel rail orvo ai getting started',
        onSelect: () => (isPinned ? store.unpinRailView(view) : store.pinRailView(view)),
      }
    },
  )
  // Without the AI view there is nothing to toggle, but the other view may still have its pin
  // command.
  if (!store.isRailViewAvailable('ai')) return shelf
  const isInExplorer = store.sidebarView.value === 'ai'
  // The shelf is checked before the explorer. If the shelf shows the AI view, the label is "Hide
  // Orvo AI shelf"; if only the explorer shows it, "Show explorer". If neither does, this is false
  // and the label comes from `hidden`.
  const shown = store.pinnedRailShown.value === 'ai' ? 'Hide Orvo AI shelf' : isInExplorer && 'Show explorer'
  // Used only while the view isn't shown in either place. The pin then decides whether the label
  // speaks of a shelf or a pane.
  const hidden = store.isRailViewPinned('ai') ? 'Show Orvo AI shelf' : 'Show Orvo AI pane'
  const toggle: SystemCommand = {
    id: 'toggle-ai-sidebar',
    label: shown || hidden,
    description: '',
    icon: isInExplorer ? 'panel-left' : 'sparkles',
    keywords: 'orvo ai explorer sidebar rail show hide pinned shelf',
    command: 'openAppAiPrompt',
    // The label is worked out here, but the action takes no argument for the wanted state. A
    // change to what the action does therefore needs a matching change to the labels above.
    onSelect: () => dispatchShortcutAction('openAppAiPrompt'),
  }
  return [toggle, ...shelf]
}

/**
 * Lists commands for the explorer: its available panels, the views on the rail, and the one that
 * collapses the explorer itself.
 */
function explorerCommands(store: Velmora): SystemCommand[] {
  const { explorerCollapsed, toggleExplorerCollapsed } = useExplorerPaneLayout()
  // A panel is listed only if `explorerPanels` includes it. `panel` is then removed, because it
  // isn't a field of a command.
  return [
    ...PANELS.filter(({ panel }) => store.explorerPanels.value.includes(panel)).map(
      ({ panel: _, ...item }) => ({ ...item, onSelect: () => dispatchShortcutAction(item.command) }),
    ),
    ...railCommands(store),
    {
      id: 'toggle-explorer-pane',
      label: `${explorerCollapsed.value ? 'Show' : 'Hide'} explorer`,
      description: 'Collapse or restore the left Explorer pane',
      icon: explorerCollapsed.value ? 'panel-left' : 'panel-right',
      keywords: 'explorer sidebar left pane collapse expand hide show',
      command: 'toggleExplorer',
      // This list isn't wrapped by `buildSystemItems`, so the handler shows the workspace itself.
      // It does so before toggling, because the explorer belongs to that view.
      onSelect() {
        showWorkspace(store)
        toggleExplorerCollapsed()
      },
    },
  ]
}

/**
 * Lists the steps through the navigation history and the edit history. A step that isn't possible
 * stays listed but disabled. The store's functions are passed on bare and later called on the
 * item, so they must not rely on `this` being the store.
 */
function historyCommands(store: Velmora): SystemCommand[] {
  return [
    {
      id: 'navigate-back',
      label: 'Go back',
      description: 'Return to the previous workspace or pane tab',
      icon: 'arrow-left',
      keywords: 'back previous navigation history workspace pane tab',
      command: 'navigateBack',
      disabled: !store.canNavigateBack(),
      onSelect: store.navigateBack,
    },
    {
      id: 'navigate-forward',
      label: 'Go forward',
      description: 'Return to the next workspace or pane tab',
      icon: 'arrow-right',
      keywords: 'forward next navigation history workspace pane tab',
      command: 'navigateForward',
      disabled: !store.canNavigateForward(),
      onSelect: store.navigateForward,
    },
    {
      id: 'undo-workspace-edit',
      label: 'Undo workspace edit',
      description: 'Revert the last tab, pane or layout change',
      icon: 'undo-2',
      keywords: 'undo revert workspace edit layout tab pane history',
      command: 'undo',
      disabled: !store.canUndo.value,
      onSelect: store.undo,
    },
    {
      id: 'redo-workspace-edit',
      label: 'Redo workspace edit',
      description: 'Reapply the last undone tab, pane or layout change',
      icon: 'redo-2',
      keywords: 'redo reapply workspace edit layout tab pane history',
      command: 'redo',
      disabled: !store.canRedo.value,
      onSelect: store.redo,
    },
  ]
}

/**
 * Lists commands for the active tab. Those that act on all panes have `onlyFor` set to "all", so
 * that "restart" alone doesn't offer to restart everything, while "restart all" does. As in the
 * history commands, the store's functions are passed on without their object.
 */
function tabCommands(store: Velmora): SystemCommand[] {
  return [
    {
      id: 'close-current-tab',
      label: 'Close current tab',
      description: 'Close the currently active workspace tab',
      icon: 'x',
      keywords: 'close tab workspace remove',
      command: 'closeCurrentTab',
      onSelect: store.closeCurrentTab,
    },
    {
      id: 'run-all-in-active-tab',
      label: 'Run all panes in active tab',
      description: 'Start every runnable pane in the current tab',
      icon: 'play',
      keywords: 'run all panes start scripts',
      onlyFor: 'all',
      command: 'runAllInActiveTab',
      onSelect: store.runAllInActiveTab,
    },
    {
      id: 'restart-all-in-active-tab',
      label: 'Restart all panes in active tab',
      description: 'Restart every running pane in the current tab',
      icon: 'rotate-cw',
      keywords: 'restart all panes scripts',
      onlyFor: 'all',
      command: 'restartAllInActiveTab',
      onSelect: store.restartAllInActiveTab,
    },
    {
      id: 'stop-all-in-active-tab',
      label: 'Stop all panes in active tab',
      description: 'Stop every running pane in the current tab',
      icon: 'square',
      keywords: 'stop all panes scripts kill',
      onlyFor: 'all',
      command: 'stopAllInActiveTab',
      onSelect: store.stopAllInActiveTab,
    },
  ]
}

/**
 * `scheme` is the value written to the preference, and it also becomes part of the id, as in
 * "use-dark-theme".
 */
const SCHEMES = [
  {
    scheme: 'dark',
    label: 'Use dark theme',
    description: 'Switch the app to the dark color scheme',
    icon: 'moon',
  },
  {
    scheme: 'light',
    label: 'Use light theme',
    description: 'Switch the app to the light color scheme',
    icon: 'sun',
  },
  {
    scheme: 'system',
    label: 'Use system theme',
    description: "Follow the operating system's color scheme",
    icon: 'monitor',
  },
] as const
/** Lists commands for the color schemes, except for the selected one. */
function themeCommands(): SystemCommand[] {
  // `preference` is the chosen scheme and can be "system", whereas `isDark` tells what is in
  // effect.
  const { isDark, preference } = useColorScheme()
  // Only one listed command can carry the toggle shortcut. With the preference "system" and
  // `isDark` true, the dark and light themes are listed, and the light one shows the keys, because
  // toggling leads there.
  const opposite = isDark.value ? 'light' : 'dark'
  return SCHEMES.filter(({ scheme }) => scheme !== preference.value).map(({ scheme, ...shown }) => ({
    ...shown,
    id: `use-${scheme}-theme`,
    keywords: `theme appearance color scheme dark mode light mode toggle switch ${scheme}`,
    command: scheme === opposite ? 'toggleColorScheme' : undefined,
    // Writing to the ref is all that this handler does to select the scheme.
    onSelect: () => (preference.value = scheme),
  }))
}

/**
 * Lists tools for developers and for cleaning up. The developer tools need the bridge to the
 * desktop window, so they are missing where there is none.
 */
function toolCommands(store: Velmora): SystemCommand[] {
  const bridge = getDesktopWindowBridge()
  const developerTools: SystemCommand[] = bridge
    ? [
        {
          id: 'toggle-devtools',
          label: 'Toggle developer tools',
          description: 'Inspect the app window',
          icon: 'bug',
          keywords: 'devtools developer tools inspect inspector console debug',
          command: 'toggleDevTools',
          onSelect: () => bridge.toggleDevTools(),
        },
      ]
    : []
  return [
    ...developerTools,
    {
      id: 'kill-process-on-port',
      label: 'Kill process on port...',
      description: 'Stop the TCP listener bound to a local port',
      icon: 'circle-off',
      keywords: 'kill process port tcp listener server localhost',
      onSelect: store.openKillProcessOnPortDialog,
    },
    ...forgettingCommands(store),
  ]
}
/** Lists commands that clear the command history: of the focused terminal, of its project, or of all terminals. */
function forgettingCommands(store: Velmora): SystemCommand[] {
  /** Clears a command history. A toast confirms it, because nothing else changes on the screen. */
  async function forget(scope: TerminalCommandHistoryScope | null, of = ''): Promise<void> {
    // Without a scope nothing is sent, and the toast says so. The toast waits for the backend, so
    // if the call fails, the promise is rejected and no success is reported.
    if (scope) await invokeBackend('clear_terminal_command_history', { scope })
    // `of` appears only if there is a scope, so its default is never shown when a project is
    // missing.
    const title = scope ? `Command history of ${of} cleared` : 'No terminal is in use, so nothing was cleared'
    useToastQueue().add({ title, icon: 'i-lucide-eraser' })
  }
  // The focus is read when the list is built, not when a command is chosen. The commands for the
  // terminal and its project therefore mean the pane that was active at that time.
  const paneId = store.activePaneId.value
  const binding = paneId ? store.getPaneBinding(paneId) : null
  // False if the focused pane isn't a terminal. Without a pane the binding is null, so the `!`
  // relies on `isTerminalBinding` rejecting null.
  const runtimeKey = isTerminalBinding(binding) && getBindingRuntimeKey(binding, paneId!)
  const project = store.getProjectForBinding(binding)
  return [
    {
      id: 'clear-terminal-history-runtime',
      label: 'Clear command history (this terminal)',
      description: 'Forget recall for the focused terminal pane only',
      icon: 'eraser',
      keywords: 'clear command history terminal pane recall autocomplete',
      onlyFor: 'history forget',
      // A missing key becomes a null scope, which makes `forget` report that nothing was cleared.
      onSelect: () => forget(runtimeKey ? { kind: 'runtime', runtimeKey } : null, 'this terminal'),
    },
    {
      id: 'clear-terminal-history-project',
      label: 'Clear command history (this project)',
      description: 'Forget recall for every pane belonging to the focused project',
      icon: 'eraser',
      keywords: 'clear command history project recall autocomplete',
      onlyFor: 'history forget',
      // Without a project, the scope is empty and the name is undefined, so only the toast
      // appears.
      onSelect: () => forget(project && { kind: 'project', projectId: project.id }, project?.name),
    },
    {
      id: 'clear-terminal-history-all',
      label: 'Clear all command history',
      description: 'Forget recall across every terminal you have used',
      icon: 'trash-2',
      keywords: 'clear command history all recall autocomplete everywhere',
      onlyFor: 'all',
      // This scope doesn't depend on the focus, so the command works without a terminal pane.
      onSelect: () => forget({ kind: 'all' }, 'every terminal'),
    },
  ]
}
