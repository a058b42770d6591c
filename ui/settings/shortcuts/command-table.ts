/*
 * Declares, as constant data, the commands that can have a shortcut, with their default keys and
 * the rules for when each one works. The table is a list of blocks, and each block gives a
 * settings heading and a scope to the commands in it. ShortcutFacts describes both levels: a
 * property on a block counts for all its commands, and one on a command counts for that command
 * alone. The same group and scope come up in several blocks, because the order of the table is the
 * order of the settings page. Merging such blocks would therefore move commands there.
 */
import type { ShortcutScopeName } from './shortcut-scopes.ts'

/**
 * The group only decides the heading in the settings, for which shortcutGroupLabels has a text for
 * each of these seven names. It says nothing about where a shortcut works; that is the scope. The
 * name 'global' exists as both, with different meanings: commandPalette has the group 'app' and
 * the scope 'global', so it is listed under "App" but works everywhere. Blocks of one group
 * needn't stand together in the table: 'app' begins near the top and returns at the end with the
 * task commands.
 */
export type ShortcutGroup = 'global' | 'app' | 'execution' | 'navigation' | 'ai' | 'git' | 'automation'
/** Features that may be switched off or missing. Their commands are then hidden. */
export type ShortcutFeature =
  | 'inbox'
  | 'aiRailPane'
  | 'environmentsExplorer'
  | 'environmentsSidePane'
  | 'terminalBlocks'
  | 'windowZoom'
  | 'windowFullscreen'
  | 'windowReload'
  | 'windowDevTools'
  | 'appQuit'
  | 'screenshots'

/** Properties of a command. Those of a scope apply to all its commands. */
export interface ShortcutFacts {
  /** The default shortcut. Mod means Cmd on a Mac and Ctrl elsewhere. */
  defaultBinding?: string
  /**
   * The default shortcut on a Mac, for commands whose defaultBinding doesn't suit it. For example,
   * goToSpace3 has Mod+Shift+3, which would be Cmd+Shift+3 on a Mac, a shortcut of macOS itself,
   * so it has Ctrl+3 here. Mod and Ctrl are different keys only on a Mac: Mod+Ctrl+F is Cmd+Ctrl+F
   * there, but elsewhere normalizeShortcutBindingForPlatform turns Ctrl into Mod, and the same
   * text would equal Mod+F. Combinations of Mod and Ctrl therefore belong here and not in
   * defaultBinding.
   */
  macDefaultBinding?: string
  /** The default shortcut in a browser, which needs some keys for itself. */
  webDefaultBinding?: string
  /**
   * Receiver of the shortcut in a terminal. "app": Orvo, although terminals usually get keys with Ctrl. "program": always the
   * terminal's program, as for undo, which would otherwise change tabs behind the person's back. Web pages get it, too.
   */
  terminal?: 'app' | 'program'
  /** A full-screen program in a terminal, such as an editor, gets the shortcut. With Cmd it can't, so Orvo keeps it then. */
  leftToFullScreen?: true
  /** Without a label, one is made from the id. */
  label?: string
  /** The command is hidden if this feature isn't available. */
  feature?: ShortcutFeature
  /** The component with the focus handles this shortcut itself, not the page. */
  heardLocally?: true
  /** The command activates a pane, which is then highlighted briefly. */
  leadsToPane?: true
  /** The command also works in an editor that covers the panes, and closes it. */
  leavesEditor?: true
  /** The command also works in text fields. Switching tabs needs this, because each tab focuses its text field. */
  worksInFields?: true
  /**
   * The command isn't listed in the command palette. It is held or pressed repeatedly, sends something, or has an item for each
   * pull request there.
   */
  onlyByKey?: true
}
/**
 * A block of the table. Because it extends ShortcutFacts, a property that all its commands share
 * can be written once, as with heardLocally and feature for the 'inbox' scope. The flags have the
 * type true, so a command can't set one to false to undo what its block says. If only some
 * commands need a flag, it must stand on those commands, as in the 'automationPane' block, where
 * undo has heardLocally but copy doesn't. The same keys may recur in different scopes: Mod+Enter
 * runs a pane in 'pane' and commits in 'gitCommitMessage'.
 */
interface CommandsOfScope extends ShortcutFacts {
  /** The heading under which the settings list the commands. */
  group: ShortcutGroup
  /** The part of the page in which their shortcuts work: `global` is everywhere, `workspace` everywhere but in text fields. */
  scope: ShortcutScopeName
  /**
   * Each command needs an id; the other properties are optional. Without a label, the id becomes
   * visible text: getShortcutCommandLabel turns goToWorkspaceTab1 into "Go to workspace tab 1", so
   * renaming such an id also changes what people read. The type doesn't compare ids with each
   * other, so a repeated id would still compile. The list must be readonly, because `as const`
   * makes the table's arrays readonly and they wouldn't fit a mutable array type. With
   * `satisfies`, entries are checked against this type, yet commandTable keeps the exact ids as
   * literal types instead of plain string.
   */
  commands: readonly (ShortcutFacts & { id: string })[]
}

/**
 * All commands that can have a shortcut, in the order of the settings page, so a new one stands beside those like it. Properties of a
 * scope apply to all its commands.
 *
 * A command needs a `macDefaultBinding` if its `defaultBinding` means something else on a Mac, or doesn't exist there:
 * - Option with a character types another character, and Option with an arrow moves by words. Commands that have Alt and a letter
 *   elsewhere have Ctrl+Cmd and the same letter. Not Ctrl+Option: VoiceOver and many window managers use that.
 * - Ctrl with a letter moves the cursor, so search and completion use Cmd or Option+Escape.
 * - F1 to F12, Home, End, PageUp and PageDown need the fn key. Cmd with brackets or arrows takes their place.
 * - macOS itself uses Cmd+Shift+3 to 6, Cmd+`, Cmd+H, Cmd+M, Cmd+Option+H, M, D and Escape, Ctrl+Cmd+F, D, Q and Space, Ctrl+Space,
 *   and Ctrl with an arrow.
 *
 * Windows uses Ctrl+Shift+0 to change the keyboard's language, and no program gets it. So `goToAllSpace` has a second shortcut.
 */
export const commandTable = [
  {
    group: 'global',
    scope: 'global',
    commands: [{ id: 'captureAnnotatedScreenshot', feature: 'screenshots' }],
  },
  {
    group: 'app',
    scope: 'global',
    commands: [
      {
        id: 'commandPalette',
        defaultBinding: 'Mod+K',
        webDefaultBinding: 'Mod+Alt+K',
        terminal: 'app',
        leavesEditor: true,
      },
      { id: 'openSettings', defaultBinding: 'Mod+,', webDefaultBinding: 'Mod+Alt+Shift+S', terminal: 'app' },
      { id: 'openInbox', terminal: 'app', leavesEditor: true, feature: 'inbox' },
      {
        id: 'newWorkspace',
        defaultBinding: 'Mod+T',
        webDefaultBinding: 'Mod+Alt+T',
        terminal: 'app',
        label: 'Create workspace',
      },
    ],
  },
  {
    group: 'app',
    scope: 'settingsModal',
    heardLocally: true,
    commands: [
      { id: 'undoSettings', defaultBinding: 'Mod+Z', label: 'Undo settings change' },
      { id: 'redoSettings', defaultBinding: 'Mod+Shift+Z', label: 'Redo settings change' },
      { id: 'redoSettingsAlt', defaultBinding: 'Mod+Y', label: 'Redo settings change (alt)' },
      {
        id: 'nextSettingsSection',
        defaultBinding: 'Ctrl+PageDown',
        macDefaultBinding: 'Mod+Alt+]',
        webDefaultBinding: 'Mod+Alt+PageDown',
      },
      {
        id: 'previousSettingsSection',
        defaultBinding: 'Ctrl+PageUp',
        macDefaultBinding: 'Mod+Alt+[',
        webDefaultBinding: 'Mod+Alt+PageUp',
      },
      { id: 'focusSettingsSearch', defaultBinding: '/' },
    ],
  },
  {
    group: 'app',
    scope: 'workspace',
    commands: [
      { id: 'undo', defaultBinding: 'Mod+Z', terminal: 'program', label: 'Undo workspace edit' },
      { id: 'redo', defaultBinding: 'Mod+Shift+Z', terminal: 'program', label: 'Redo workspace edit' },
      { id: 'redoAlt', defaultBinding: 'Mod+Y', terminal: 'program', label: 'Redo workspace edit (alt)' },
      { id: 'closeCurrentTab', defaultBinding: 'Mod+W', webDefaultBinding: 'Mod+Alt+W', worksInFields: true },
      {
        id: 'closeCurrentTabAlt',
        defaultBinding: 'Ctrl+F4',
        macDefaultBinding: '',
        webDefaultBinding: '',
        label: 'Close current tab (alt)',
        worksInFields: true,
      },
      {
        id: 'reopenClosedWorkspace',
        defaultBinding: 'Mod+Shift+T',
        webDefaultBinding: 'Mod+Alt+Shift+T',
        label: 'Reopen closed tab or pane',
        worksInFields: true,
      },
    ],
  },
  {
    group: 'app',
    scope: 'global',
    commands: [
      {
        id: 'newTerminalInActiveTab',
        defaultBinding: 'Mod+Alt+T',
        webDefaultBinding: '',
        terminal: 'app',
        label: 'New terminal',
        leavesEditor: true,
        worksInFields: true,
      },
    ],
  },
  {
    group: 'app',
    scope: 'workspace',
    commands: [
      { id: 'renameWorkspaceTab' },
      { id: 'duplicateWorkspaceTab' },
      { id: 'closeOtherWorkspaceTabs' },
      { id: 'closeWorkspaceTabsToRight' },
      { id: 'toggleWorkspaceTabRail', label: 'Collapse or expand tab rail' },
      { id: 'saveWorkspaceAsTemplate' },
      { id: 'applyWorkspaceTemplate', label: 'Apply template', worksInFields: true },
      { id: 'newAutomation', worksInFields: true },
    ],
  },
  {
    group: 'app',
    scope: 'emptyPane',
    heardLocally: true,
    commands: [
      { id: 'emptyPaneTerminal', defaultBinding: 'T', label: 'Empty pane: terminal' },
      { id: 'emptyPaneAi', defaultBinding: 'A', label: 'Empty pane: AI agent' },
      { id: 'emptyPaneScript', defaultBinding: 'S', label: 'Empty pane: run a script' },
      { id: 'emptyPaneGitCommit', defaultBinding: 'G', label: 'Empty pane: Git commit' },
      { id: 'emptyPanePullRequest', defaultBinding: 'P', label: 'Empty pane: pull request' },
      { id: 'emptyPaneCustomScript', defaultBinding: 'C', label: 'Empty pane: custom script' },
      { id: 'emptyPaneTasks', defaultBinding: 'I', label: 'Empty pane: tasks' },
    ],
  },
  {
    group: 'app',
    scope: 'global',
    commands: [
      {
        id: 'zoomInInterface',
        defaultBinding: 'Mod+=',
        webDefaultBinding: '',
        label: 'Zoom in',
        feature: 'windowZoom',
      },
      {
        id: 'zoomInInterfaceAlt',
        defaultBinding: 'Mod+Shift+=',
        webDefaultBinding: '',
        label: 'Zoom in (alt)',
        feature: 'windowZoom',
      },
      {
        id: 'zoomOutInterface',
        defaultBinding: 'Mod+-',
        webDefaultBinding: '',
        label: 'Zoom out',
        feature: 'windowZoom',
      },
      {
        id: 'resetInterfaceZoom',
        defaultBinding: 'Mod+0',
        webDefaultBinding: '',
        label: 'Reset zoom',
        feature: 'windowZoom',
      },
      {
        id: 'toggleWindowFullscreen',
        defaultBinding: 'F11',
        macDefaultBinding: 'Mod+Ctrl+F',
        webDefaultBinding: '',
        feature: 'windowFullscreen',
      },
      {
        id: 'reloadWindow',
        defaultBinding: 'Shift+F5',
        macDefaultBinding: 'Mod+Ctrl+Alt+R',
        webDefaultBinding: '',
        terminal: 'app',
        feature: 'windowReload',
      },
      {
        id: 'toggleDevTools',
        defaultBinding: 'Mod+Shift+I',
        macDefaultBinding: 'Mod+Alt+I',
        webDefaultBinding: '',
        label: 'Toggle developer tools',
        feature: 'windowDevTools',
      },
      {
        id: 'quitApp',
        defaultBinding: 'Mod+Q',
        webDefaultBinding: '',
        terminal: 'app',
        label: 'Quit',
        feature: 'appQuit',
      },
      { id: 'toggleColorScheme', label: 'Toggle light/dark theme' },
      {
        id: 'focusNextWindowPart',
        defaultBinding: 'F6',
        macDefaultBinding: 'Mod+Ctrl+ArrowRight',
        label: 'Focus next part of window',
        onlyByKey: true,
        leftToFullScreen: true,
      },
      {
        id: 'focusPreviousWindowPart',
        defaultBinding: 'Shift+F6',
        macDefaultBinding: 'Mod+Ctrl+ArrowLeft',
        label: 'Focus previous part of window',
        onlyByKey: true,
        leftToFullScreen: true,
      },
      {
        id: 'focusNotice',
        defaultBinding: 'F8',
        macDefaultBinding: 'Mod+Ctrl+I',
        label: 'Focus latest notice',
        onlyByKey: true,
        leftToFullScreen: true,
      },
    ],
  },
  {
    group: 'app',
    scope: 'screenshotAnnotator',
    heardLocally: true,
    feature: 'screenshots',
    commands: [
      { id: 'undoScreenshotAnnotation', defaultBinding: 'Mod+Z', label: 'Undo annotation' },
      { id: 'redoScreenshotAnnotation', defaultBinding: 'Mod+Shift+Z', label: 'Redo annotation' },
      { id: 'redoScreenshotAnnotationAlt', defaultBinding: 'Mod+Y', label: 'Redo annotation (alt)' },
      { id: 'deleteScreenshotAnnotation', defaultBinding: 'Delete', label: 'Delete selected annotation' },
      {
        id: 'deleteScreenshotAnnotationAlt',
        defaultBinding: 'Backspace',
        label: 'Delete selected annotation (Backspace)',
      },
      { id: 'confirmScreenshotAnnotation', defaultBinding: 'Mod+Enter', label: 'Use annotated screenshot' },
      { id: 'copyScreenshotAnnotation', defaultBinding: 'Mod+C', label: 'Copy annotated screenshot' },
      {
        id: 'saveScreenshotAnnotationToProject',
        defaultBinding: 'Mod+S',
        label: 'Save annotated screenshot to project',
      },
      { id: 'selectScreenshotToolSelect', defaultBinding: 'V', label: 'Annotation tool: select' },
      { id: 'selectScreenshotToolPen', defaultBinding: 'P', label: 'Annotation tool: pen' },
      { id: 'selectScreenshotToolRect', defaultBinding: 'R', label: 'Annotation tool: rectangle' },
      { id: 'selectScreenshotToolEllipse', defaultBinding: 'O', label: 'Annotation tool: ellipse' },
      { id: 'selectScreenshotToolArrow', defaultBinding: 'A', label: 'Annotation tool: arrow' },
      { id: 'selectScreenshotToolText', defaultBinding: 'T', label: 'Annotation tool: text' },
      { id: 'selectScreenshotToolCrop', defaultBinding: 'C', label: 'Annotation tool: crop' },
      { id: 'selectScreenshotToolEraser', defaultBinding: 'E', label: 'Annotation tool: eraser' },
    ],
  },
  {
    group: 'app',
    scope: 'libraryPane',
    commands: [
      { id: 'copyLibraryScreenshotImage', defaultBinding: 'Mod+C' },
      { id: 'saveLibraryScreenshotAs', defaultBinding: 'Mod+S', label: 'Save library screenshot as…' },
    ],
  },
  {
    group: 'execution',
    scope: 'workspace',
    commands: [
      { id: 'runAllInActiveTab', defaultBinding: 'Mod+Alt+Enter', label: 'Run all panes in active tab' },
      {
        id: 'restartAllInActiveTab',
        defaultBinding: 'Mod+Alt+Shift+Enter',
        label: 'Restart all panes in active tab',
      },
      {
        id: 'stopAllInActiveTab',
        defaultBinding: 'Mod+Alt+Backspace',
        label: 'Stop all panes in active tab',
      },
    ],
  },
  {
    group: 'execution',
    scope: 'pane',
    commands: [
      { id: 'runCurrentPane', defaultBinding: 'Mod+Enter' },
      { id: 'restartCurrentPane', defaultBinding: 'Mod+Shift+Enter' },
      { id: 'stopCurrentPane', defaultBinding: 'Mod+.' },
    ],
  },
  {
    group: 'execution',
    scope: 'terminalPane',
    commands: [
      {
        id: 'openTerminalAutocomplete',
        defaultBinding: 'Ctrl+Space',
        macDefaultBinding: 'Alt+Escape',
        label: 'Complete terminal command',
        onlyByKey: true,
      },
    ],
  },
  {
    group: 'execution',
    scope: 'workspace',
    commands: [
      {
        id: 'openTerminalSearch',
        defaultBinding: 'Ctrl+F',
        macDefaultBinding: 'Mod+F',
        terminal: 'app',
        label: 'Search in terminal or changes',
        worksInFields: true,
        leftToFullScreen: true,
      },
    ],
  },
  {
    group: 'execution',
    scope: 'terminalPane',
    commands: [
      { id: 'copyTerminalSelection', defaultBinding: 'Mod+Shift+C', onlyByKey: true },
      { id: 'pasteIntoTerminal', defaultBinding: 'Mod+Shift+V', webDefaultBinding: '', onlyByKey: true },
    ],
  },
  {
    group: 'execution',
    scope: 'pane',
    commands: [
      { id: 'clearTerminal', defaultBinding: 'Mod+Shift+L', webDefaultBinding: 'Mod+Alt+Shift+X' },
      { id: 'openTerminalLinks' },
    ],
  },
  {
    group: 'execution',
    scope: 'terminalPane',
    commands: [
      { id: 'scrollTerminalToTop', defaultBinding: 'Mod+Home', macDefaultBinding: 'Mod+Ctrl+ArrowUp' },
      { id: 'scrollTerminalToBottom', defaultBinding: 'Mod+End', macDefaultBinding: 'Mod+Ctrl+ArrowDown' },
      {
        id: 'peekTerminalBlocks',
        defaultBinding: 'Alt+B',
        macDefaultBinding: 'Mod+Ctrl+B',
        label: 'Show command blocks behind a full-screen program',
        feature: 'terminalBlocks',
      },
    ],
  },
  {
    group: 'execution',
    scope: 'terminalPrompt',
    heardLocally: true,
    commands: [
      {
        id: 'terminalHistorySearch',
        defaultBinding: 'Ctrl+R',
        label: 'Search command history',
        feature: 'terminalBlocks',
      },
    ],
  },
  {
    group: 'execution',
    scope: 'paneNavigation',
    commands: [
      {
        id: 'toggleTerminalRawMode',
        defaultBinding: 'Mod+Alt+J',
        label: 'Toggle raw shell mode',
        feature: 'terminalBlocks',
      },
    ],
  },
  {
    group: 'execution',
    scope: 'terminalPane',
    commands: [{ id: 'selectAllTerminal', label: 'Select all in terminal' }],
  },
  {
    group: 'execution',
    scope: 'pane',
    commands: [
      {
        id: 'findNextTerminalMatch',
        defaultBinding: 'F3',
        macDefaultBinding: 'Mod+G',
        label: 'Next match in terminal',
        onlyByKey: true,
        worksInFields: true,
      },
      {
        id: 'findPreviousTerminalMatch',
        defaultBinding: 'Shift+F3',
        macDefaultBinding: 'Mod+Shift+G',
        label: 'Previous match in terminal',
        onlyByKey: true,
        worksInFields: true,
      },
    ],
  },
  {
    group: 'execution',
    scope: 'terminalSearch',
    commands: [
      {
        id: 'toggleTerminalSearchCase',
        defaultBinding: 'Alt+C',
        macDefaultBinding: 'Mod+Ctrl+C',
        label: 'Match case in terminal search',
        onlyByKey: true,
      },
      {
        id: 'toggleTerminalSearchWholeWord',
        defaultBinding: 'Alt+W',
        macDefaultBinding: 'Mod+Ctrl+W',
        label: 'Match whole words in terminal search',
        onlyByKey: true,
      },
    ],
  },
  {
    group: 'navigation',
    scope: 'workspace',
    commands: [
      {
        id: 'cycleRecentTabsForward',
        defaultBinding: 'Ctrl+Tab',
        webDefaultBinding: 'Alt+Shift+PageDown',
        label: 'Next recent tab',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'cycleRecentTabsBackward',
        defaultBinding: 'Ctrl+Shift+Tab',
        webDefaultBinding: 'Alt+Shift+PageUp',
        label: 'Previous recent tab',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'cycleExplorerTrees',
        defaultBinding: 'Mod+Shift+E',
        webDefaultBinding: 'Mod+Alt+Shift+E',
        label: 'Focus next explorer panel',
        worksInFields: true,
      },
      {
        id: 'focusExplorerScriptsTree',
        defaultBinding: 'Mod+Alt+2',
        label: 'Focus Scripts panel',
        worksInFields: true,
      },
      {
        id: 'focusExplorerAiTree',
        defaultBinding: 'Mod+Alt+1',
        label: 'Focus AI panel',
        worksInFields: true,
      },
      {
        id: 'focusExplorerAutomationsTree',
        defaultBinding: 'Mod+Alt+4',
        label: 'Focus Automations panel',
        worksInFields: true,
      },
      {
        id: 'focusExplorerLibraryTree',
        defaultBinding: 'Mod+Alt+5',
        label: 'Focus Library panel',
        worksInFields: true,
      },
      {
        id: 'focusExplorerGitTree',
        defaultBinding: 'Mod+Alt+3',
        label: 'Focus Git panel',
        worksInFields: true,
      },
      {
        id: 'focusExplorerPullRequestsTree',
        defaultBinding: 'Mod+Alt+6',
        label: 'Focus Pull requests panel',
        worksInFields: true,
      },
      {
        id: 'focusExplorerActivityTree',
        defaultBinding: 'Mod+Alt+7',
        label: 'Focus Activity panel',
        worksInFields: true,
      },
      {
        id: 'focusExplorerEnvsTree',
        defaultBinding: 'Mod+Alt+8',
        label: 'Focus Environments panel',
        worksInFields: true,
        feature: 'environmentsExplorer',
      },
      { id: 'focusPinnedRail', label: 'Focus shelf' },
    ],
  },
  {
    group: 'navigation',
    scope: 'glance',
    heardLocally: true,
    commands: [
      { id: 'closeGlance', defaultBinding: 'Escape' },
      {
        id: 'promoteGlance',
        defaultBinding: 'Mod+Shift+O',
        webDefaultBinding: 'Mod+Alt+O',
        label: 'Open glance in workspace',
      },
    ],
  },
  {
    group: 'navigation',
    scope: 'paneNavigation',
    commands: [
      {
        id: 'focusPaneLeft',
        defaultBinding: 'Alt+ArrowLeft',
        macDefaultBinding: 'Mod+Alt+ArrowLeft',
        webDefaultBinding: 'Alt+Shift+H',
        leadsToPane: true,
      },
      {
        id: 'focusPaneRight',
        defaultBinding: 'Alt+ArrowRight',
        macDefaultBinding: 'Mod+Alt+ArrowRight',
        webDefaultBinding: 'Alt+Shift+L',
        leadsToPane: true,
      },
      {
        id: 'focusPaneUp',
        defaultBinding: 'Alt+ArrowUp',
        macDefaultBinding: 'Mod+Alt+ArrowUp',
        webDefaultBinding: 'Alt+Shift+K',
        leadsToPane: true,
      },
      {
        id: 'focusPaneDown',
        defaultBinding: 'Alt+ArrowDown',
        macDefaultBinding: 'Mod+Alt+ArrowDown',
        webDefaultBinding: 'Alt+Shift+J',
        leadsToPane: true,
      },
      {
        id: 'switchStackTabLeft',
        defaultBinding: 'Alt+Shift+ArrowLeft',
        macDefaultBinding: 'Mod+Alt+Shift+ArrowLeft',
        leadsToPane: true,
      },
      {
        id: 'switchStackTabRight',
        defaultBinding: 'Alt+Shift+ArrowRight',
        macDefaultBinding: 'Mod+Alt+Shift+ArrowRight',
        leadsToPane: true,
      },
    ],
  },
  {
    group: 'navigation',
    scope: 'pane',
    commands: [
      {
        id: 'splitPaneRight',
        defaultBinding: 'Mod+Shift+D',
        webDefaultBinding: 'Mod+Alt+Shift+H',
        worksInFields: true,
      },
      { id: 'splitPaneDown', defaultBinding: 'Mod+Alt+Shift+D', worksInFields: true },
      {
        id: 'closeCurrentPane',
        defaultBinding: 'Mod+Shift+W',
        webDefaultBinding: 'Mod+Alt+Shift+W',
        label: 'Close pane',
        worksInFields: true,
      },
    ],
  },
  {
    group: 'navigation',
    scope: 'global',
    commands: [
      {
        id: 'toggleOverviewMap',
        defaultBinding: 'Mod+Alt+M',
        macDefaultBinding: 'Mod+Ctrl+M',
        terminal: 'app',
      },
    ],
  },
  {
    group: 'navigation',
    scope: 'overviewMap',
    commands: [
      { id: 'overviewMapZoomIn', defaultBinding: '=', label: 'Zoom in on overview map' },
      { id: 'overviewMapZoomOut', defaultBinding: '-', label: 'Zoom out of overview map' },
      { id: 'overviewMapFitAll', defaultBinding: '0', label: 'Show all of overview map' },
    ],
  },
  {
    group: 'navigation',
    scope: 'paneNavigation',
    commands: [
      { id: 'togglePaneFullscreen', defaultBinding: 'Mod+Alt+F', webDefaultBinding: 'Mod+Alt+Shift+Z' },
    ],
  },
  {
    group: 'navigation',
    scope: 'workspace',
    commands: [
      {
        id: 'openAddPanePalette',
        defaultBinding: 'Mod+Shift+N',
        webDefaultBinding: 'Mod+Alt+Shift+N',
        label: 'Empty pane: add pane…',
        worksInFields: true,
      },
    ],
  },
  {
    group: 'navigation',
    scope: 'pane',
    commands: [
      { id: 'movePaneToNewWorkspace' },
      { id: 'moveOutOfStackRight' },
      { id: 'moveOutOfStackDown' },
      { id: 'renameCurrentPane' },
    ],
  },
  {
    group: 'navigation',
    scope: 'workspace',
    commands: [
      {
        id: 'toggleExplorer',
        defaultBinding: 'Mod+Shift+B',
        webDefaultBinding: 'Mod+Alt+Shift+B',
        label: 'Show or hide explorer',
        worksInFields: true,
      },
      { id: 'navigateBack', label: 'Go back', leadsToPane: true },
      { id: 'navigateForward', label: 'Go forward', leadsToPane: true },
      {
        id: 'goToWorkspaceTab1',
        defaultBinding: 'Mod+1',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToWorkspaceTab2',
        defaultBinding: 'Mod+2',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToWorkspaceTab3',
        defaultBinding: 'Mod+3',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToWorkspaceTab4',
        defaultBinding: 'Mod+4',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToWorkspaceTab5',
        defaultBinding: 'Mod+5',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToWorkspaceTab6',
        defaultBinding: 'Mod+6',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToWorkspaceTab7',
        defaultBinding: 'Mod+7',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToWorkspaceTab8',
        defaultBinding: 'Mod+8',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToLastWorkspaceTab',
        defaultBinding: 'Mod+9',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToSpace1',
        defaultBinding: 'Mod+Shift+1',
        macDefaultBinding: 'Ctrl+1',
        terminal: 'app',
        label: 'Go to project space 1',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToSpace2',
        defaultBinding: 'Mod+Shift+2',
        macDefaultBinding: 'Ctrl+2',
        terminal: 'app',
        label: 'Go to project space 2',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToSpace3',
        defaultBinding: 'Mod+Shift+3',
        macDefaultBinding: 'Ctrl+3',
        terminal: 'app',
        label: 'Go to project space 3',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToSpace4',
        defaultBinding: 'Mod+Shift+4',
        macDefaultBinding: 'Ctrl+4',
        terminal: 'app',
        label: 'Go to project space 4',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToSpace5',
        defaultBinding: 'Mod+Shift+5',
        macDefaultBinding: 'Ctrl+5',
        terminal: 'app',
        label: 'Go to project space 5',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToSpace6',
        defaultBinding: 'Mod+Shift+6',
        macDefaultBinding: 'Ctrl+6',
        terminal: 'app',
        label: 'Go to project space 6',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToSpace7',
        defaultBinding: 'Mod+Shift+7',
        macDefaultBinding: 'Ctrl+7',
        terminal: 'app',
        label: 'Go to project space 7',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToSpace8',
        defaultBinding: 'Mod+Shift+8',
        macDefaultBinding: 'Ctrl+8',
        terminal: 'app',
        label: 'Go to project space 8',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToLastSpace',
        defaultBinding: 'Mod+Shift+9',
        macDefaultBinding: 'Ctrl+9',
        terminal: 'app',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToAllSpace',
        defaultBinding: 'Mod+Shift+0',
        macDefaultBinding: 'Ctrl+0',
        terminal: 'app',
        label: 'Go to All projects',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'goToAllSpaceAlt',
        defaultBinding: 'Mod+Alt+0',
        macDefaultBinding: '',
        webDefaultBinding: '',
        terminal: 'app',
        label: 'Go to All projects (alt)',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'cycleRecentSpacesForward',
        defaultBinding: 'Mod+`',
        macDefaultBinding: 'Ctrl+`',
        terminal: 'app',
        label: 'Next recent project space',
        leadsToPane: true,
        worksInFields: true,
      },
      {
        id: 'cycleRecentSpacesBackward',
        defaultBinding: 'Mod+Shift+`',
        macDefaultBinding: 'Ctrl+Shift+`',
        terminal: 'app',
        label: 'Previous recent project space',
        leadsToPane: true,
        worksInFields: true,
      },
      {
        id: 'nextWorkspaceTab',
        defaultBinding: 'Mod+Alt+PageDown',
        macDefaultBinding: 'Mod+Shift+]',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'previousWorkspaceTab',
        defaultBinding: 'Mod+Alt+PageUp',
        macDefaultBinding: 'Mod+Shift+[',
        webDefaultBinding: '',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'nextWorkspaceTabAlt',
        defaultBinding: 'Ctrl+PageDown',
        macDefaultBinding: '',
        webDefaultBinding: '',
        label: 'Next workspace tab (alt)',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
        leftToFullScreen: true,
      },
      {
        id: 'previousWorkspaceTabAlt',
        defaultBinding: 'Ctrl+PageUp',
        macDefaultBinding: '',
        webDefaultBinding: '',
        label: 'Previous workspace tab (alt)',
        leadsToPane: true,
        leavesEditor: true,
        worksInFields: true,
        leftToFullScreen: true,
      },
      {
        id: 'moveWorkspaceTabLeft',
        defaultBinding: 'Mod+Shift+PageUp',
        macDefaultBinding: 'Mod+Ctrl+Shift+[',
        webDefaultBinding: 'Mod+Alt+Shift+PageUp',
        worksInFields: true,
      },
      {
        id: 'moveWorkspaceTabRight',
        defaultBinding: 'Mod+Shift+PageDown',
        macDefaultBinding: 'Mod+Ctrl+Shift+]',
        webDefaultBinding: 'Mod+Alt+Shift+PageDown',
        worksInFields: true,
      },
    ],
  },
  {
    group: 'navigation',
    scope: 'explorerTree',
    commands: [
      { id: 'renameExplorerRow', defaultBinding: 'F2', macDefaultBinding: 'Mod+Ctrl+E' },
      {
        id: 'newExplorerProjectItem',
        defaultBinding: 'Mod+N',
        webDefaultBinding: 'Mod+Alt+N',
        label: 'New item in explorer project',
      },
      { id: 'stopExplorerRow', defaultBinding: 'Mod+.' },
      { id: 'refreshExplorerTree', defaultBinding: 'Mod+Alt+R', label: 'Refresh explorer panel' },
      {
        id: 'focusExplorerTreeFilter',
        defaultBinding: 'Mod+Alt+F',
        webDefaultBinding: 'Mod+Alt+Shift+F',
        label: 'Filter pull requests in explorer',
      },
      { id: 'openExplorerRowInNewTab', defaultBinding: 'Mod+Enter' },
      {
        id: 'openExplorerRowTerminal',
        defaultBinding: 'Mod+Alt+T',
        webDefaultBinding: '',
        label: 'Open terminal at explorer row',
      },
      { id: 'moveExplorerProjectUp', defaultBinding: 'Alt+Shift+ArrowUp' },
      { id: 'moveExplorerProjectDown', defaultBinding: 'Alt+Shift+ArrowDown' },
    ],
  },
  {
    group: 'navigation',
    scope: 'workspace',
    commands: [{ id: 'revealActiveInExplorer', label: 'Reveal active pane in explorer' }],
  },
  {
    group: 'navigation',
    scope: 'explorerTree',
    commands: [
      { id: 'runExplorerAutomationTrigger' },
      {
        id: 'deleteExplorerRow',
        defaultBinding: 'Delete',
        macDefaultBinding: 'Mod+Backspace',
        label: 'Delete, archive or remove explorer row',
      },
      { id: 'toggleExplorerRowPinned', label: 'Pin or unpin explorer row' },
      { id: 'copyExplorerRowReference' },
    ],
  },
  {
    group: 'navigation',
    scope: 'inbox',
    heardLocally: true,
    feature: 'inbox',
    commands: [
      { id: 'inboxNext', defaultBinding: 'J', label: 'Next inbox item' },
      { id: 'inboxPrevious', defaultBinding: 'K', label: 'Previous inbox item' },
      { id: 'inboxDone', defaultBinding: 'E', label: 'Mark inbox item done' },
      { id: 'inboxSnooze', defaultBinding: 'H', label: 'Snooze inbox item' },
      { id: 'inboxOpenInSpace', defaultBinding: 'Enter', label: 'Open inbox item in space' },
      { id: 'inboxToggleChecked', defaultBinding: 'X', label: 'Toggle inbox selection' },
      { id: 'inboxExtendNext', defaultBinding: 'Shift+J', label: 'Extend inbox selection down' },
      { id: 'inboxExtendPrevious', defaultBinding: 'Shift+K', label: 'Extend inbox selection up' },
      {
        id: 'inboxCheckGroup',
        defaultBinding: 'Ctrl+A',
        macDefaultBinding: 'Mod+A',
        label: 'Select inbox group',
      },
      { id: 'inboxClearChecked', defaultBinding: 'Escape', label: 'Clear inbox selection' },
      { id: 'inboxGroupBy', defaultBinding: 'G', label: 'Group and sort inbox' },
      { id: 'inboxFilterProjects', defaultBinding: '/', label: 'Filter inbox projects' },
    ],
  },
  {
    group: 'navigation',
    scope: 'workspace',
    commands: [
      {
        id: 'toggleEnvSidePane',
        defaultBinding: 'Mod+Alt+E',
        webDefaultBinding: '',
        label: 'Toggle environments side pane',
        feature: 'environmentsSidePane',
      },
    ],
  },
  {
    group: 'navigation',
    scope: 'pane',
    commands: [{ id: 'openPaneEnvPicker', label: 'Switch pane environment' }],
  },
  {
    group: 'git',
    scope: 'pane',
    commands: [{ id: 'createWorktreeEnv', label: 'New worktree environment' }],
  },
  {
    group: 'ai',
    scope: 'global',
    commands: [
      { id: 'aiRailNewThread', label: 'New thread in Orvo AI pane', feature: 'aiRailPane' },
      { id: 'aiRailThreadList', label: 'Show Orvo AI threads', feature: 'aiRailPane' },
      { id: 'aiRailOpenInPane', label: 'Open Orvo AI thread in workspace pane', feature: 'aiRailPane' },
    ],
  },
  {
    group: 'ai',
    scope: 'workspace',
    commands: [
      {
        id: 'newAiPaneInActiveTab',
        defaultBinding: 'Mod+Shift+A',
        webDefaultBinding: 'Mod+Alt+A',
        leavesEditor: true,
        worksInFields: true,
      },
      {
        id: 'newAiPaneInDedicatedTab',
        defaultBinding: 'Mod+Alt+Shift+A',
        webDefaultBinding: '',
        label: 'New AI pane in new tab',
        leavesEditor: true,
        worksInFields: true,
      },
    ],
  },
  {
    group: 'ai',
    scope: 'global',
    commands: [
      {
        id: 'openAppAiPrompt',
        defaultBinding: 'Mod+J',
        webDefaultBinding: 'Mod+Alt+Shift+J',
        terminal: 'app',
        label: 'Toggle Orvo AI pane',
      },
    ],
  },
  {
    group: 'ai',
    scope: 'terminalPane',
    commands: [
      {
        id: 'openTerminalCommandSuggestion',
        defaultBinding: 'Ctrl+I',
        macDefaultBinding: 'Mod+I',
        label: 'Suggest terminal command',
        onlyByKey: true,
      },
    ],
  },
  {
    group: 'ai',
    scope: 'aiPanePrompt',
    commands: [
      {
        id: 'newAiThreadInActivePane',
        defaultBinding: 'Mod+N',
        webDefaultBinding: 'Mod+Alt+N',
        label: 'Start new AI thread (away from tasks and shells)',
        heardLocally: true,
        leavesEditor: true,
      },
    ],
  },
  {
    group: 'ai',
    scope: 'paneNavigation',
    commands: [
      {
        id: 'nextAiThreadTab',
        defaultBinding: 'Ctrl+PageDown',
        macDefaultBinding: 'Mod+Alt+]',
        webDefaultBinding: 'Mod+Alt+PageDown',
        leadsToPane: true,
      },
      {
        id: 'previousAiThreadTab',
        defaultBinding: 'Ctrl+PageUp',
        macDefaultBinding: 'Mod+Alt+[',
        webDefaultBinding: 'Mod+Alt+PageUp',
        leadsToPane: true,
      },
    ],
  },
  {
    group: 'ai',
    scope: 'aiPanePrompt',
    commands: [
      { id: 'sendAiPrompt', defaultBinding: 'Mod+Enter', label: 'Send AI prompt', heardLocally: true },
    ],
  },
  {
    group: 'ai',
    scope: 'quickAiPrompt',
    heardLocally: true,
    commands: [
      { id: 'sendQuickAiPrompt', defaultBinding: 'Enter', label: 'Send App AI / terminal AI prompt' },
    ],
  },
  {
    group: 'ai',
    scope: 'aiPane',
    commands: [{ id: 'cycleAiMode', defaultBinding: 'Shift+Tab', label: 'Cycle AI mode (agent / plan)' }],
  },
  {
    group: 'ai',
    scope: 'pane',
    commands: [
      { id: 'sendSelectionToAiPrompt', defaultBinding: 'Mod+Shift+K', webDefaultBinding: 'Mod+Alt+Shift+K' },
      { id: 'openSelectionSinkPicker', label: 'Send selection to…' },
    ],
  },
  {
    group: 'ai',
    scope: 'aiPanePrompt',
    commands: [
      { id: 'stopAiGeneration', defaultBinding: 'Mod+.', heardLocally: true },
      {
        id: 'steerAiGeneration',
        defaultBinding: 'Enter',
        label: 'Steer AI generation, or send AI prompt when idle',
        heardLocally: true,
      },
      {
        id: 'steerNowAiGeneration',
        defaultBinding: 'Mod+Shift+Enter',
        label: 'Steer AI generation now (interrupt)',
        heardLocally: true,
      },
      {
        id: 'cycleAiPermissionMode',
        defaultBinding: 'Mod+Shift+P',
        webDefaultBinding: 'Mod+Alt+P',
        heardLocally: true,
      },
      {
        id: 'openAiAttachmentPicker',
        defaultBinding: 'Mod+Shift+F',
        webDefaultBinding: 'Mod+Alt+Shift+F',
        label: 'Attach files to AI prompt',
        heardLocally: true,
      },
      {
        id: 'captureAiPromptScreenshot',
        defaultBinding: 'Mod+Shift+S',
        label: 'Capture screenshot for AI prompt',
        heardLocally: true,
        feature: 'screenshots',
      },
      {
        id: 'openAiModelPicker',
        defaultBinding: 'Mod+Shift+M',
        webDefaultBinding: 'Mod+Alt+Shift+M',
        heardLocally: true,
      },
      {
        id: 'openAiSessionSettings',
        defaultBinding: 'Mod+Shift+E',
        webDefaultBinding: 'Mod+Alt+Shift+E',
        heardLocally: true,
      },
    ],
  },
  {
    group: 'ai',
    scope: 'aiPendingInput',
    heardLocally: true,
    commands: [
      { id: 'submitAiQuestion', defaultBinding: 'Mod+Enter', label: 'Send answers to AI questions' },
      { id: 'previousAiQuestion' },
      { id: 'nextAiQuestion' },
    ],
  },
  {
    group: 'ai',
    scope: 'aiPane',
    commands: [
      { id: 'acceptAiNextStep', defaultBinding: 'Mod+Enter', label: 'Accept AI next step', onlyByKey: true },
      {
        id: 'focusAiPendingInput',
        defaultBinding: 'Mod+Shift+Y',
        webDefaultBinding: 'Mod+Alt+Y',
        label: 'Focus pending AI request',
        onlyByKey: true,
      },
      {
        id: 'closeAiThreadTab',
        defaultBinding: 'Ctrl+F4',
        macDefaultBinding: 'Mod+Ctrl+W',
        webDefaultBinding: '',
      },
      { id: 'renameAiThread', defaultBinding: 'F2', macDefaultBinding: 'Mod+Ctrl+E' },
      { id: 'focusAiPrompt', defaultBinding: 'Mod+L', webDefaultBinding: 'Mod+Alt+Shift+L', onlyByKey: true },
      { id: 'previousAiTurn', defaultBinding: 'Alt+PageUp', macDefaultBinding: 'Mod+Ctrl+ArrowUp' },
      { id: 'nextAiTurn', defaultBinding: 'Alt+PageDown', macDefaultBinding: 'Mod+Ctrl+ArrowDown' },
      {
        id: 'jumpToLatestAiOutput',
        defaultBinding: 'Alt+End',
        macDefaultBinding: 'Mod+Ctrl+Shift+ArrowDown',
      },
    ],
  },
  {
    group: 'ai',
    scope: 'aiPanePrompt',
    commands: [
      { id: 'cycleAiReasoningEffort', defaultBinding: 'Mod+Shift+R', webDefaultBinding: 'Mod+Alt+R' },
    ],
  },
  {
    group: 'ai',
    scope: 'aiPane',
    commands: [{ id: 'markAiThreadRead' }, { id: 'clearAiConversation' }],
  },
  {
    group: 'ai',
    scope: 'aiPanePrompt',
    commands: [
      { id: 'newAiThreadInPlace', label: 'New AI thread (replace current)', leavesEditor: true },
      { id: 'attachQueuedScreenshotsToAiPrompt', heardLocally: true },
      { id: 'cycleAiSpeed' },
      { id: 'toggleAiExtendedContext', label: 'Toggle AI 1M context' },
    ],
  },
  {
    group: 'ai',
    scope: 'aiPane',
    commands: [
      { id: 'retryAiTurn' },
      { id: 'copyLastAiResponse' },
      { id: 'toggleAiSubagentPane' },
      { id: 'nextAiSubagent' },
      { id: 'previousAiSubagent' },
      { id: 'stopSelectedAiSubagent' },
      { id: 'revertAiLastTurnFiles', label: "Undo last AI turn's file changes" },
    ],
  },
  {
    group: 'ai',
    scope: 'appAiPrompt',
    heardLocally: true,
    commands: [
      { id: 'confirmAppAiToolCall', defaultBinding: 'Mod+Enter', label: 'Run app AI tool call' },
      { id: 'dismissAppAiPrompt', defaultBinding: 'Escape', label: 'Cancel or close app AI prompt' },
    ],
  },
  {
    group: 'git',
    scope: 'gitCommitMessage',
    heardLocally: true,
    commands: [
      { id: 'commitGitChanges', defaultBinding: 'Mod+Enter' },
      { id: 'commitGitChangesNoVerify', label: 'Commit git changes (no verify)' },
      { id: 'generateGitCommitMessage', defaultBinding: 'Mod+I', webDefaultBinding: 'Mod+Alt+Shift+G' },
    ],
  },
  {
    group: 'git',
    scope: 'gitPane',
    commands: [
      {
        id: 'splitGitCommits',
        defaultBinding: 'Mod+Alt+S',
        webDefaultBinding: 'Mod+Alt+Shift+Y',
        label: 'Split changes into commits',
      },
    ],
  },
  {
    group: 'git',
    scope: 'workspace',
    commands: [
      {
        id: 'openGitCommitPane',
        defaultBinding: 'Mod+Shift+G',
        macDefaultBinding: 'Ctrl+Shift+G',
        webDefaultBinding: 'Mod+Alt+G',
        worksInFields: true,
      },
      { id: 'openGitBranchPicker', defaultBinding: 'Mod+Alt+B', webDefaultBinding: '', worksInFields: true },
    ],
  },
  {
    group: 'git',
    scope: 'gitChangeList',
    commands: [
      {
        id: 'toggleGitChangeStaged',
        defaultBinding: 'Alt+S',
        macDefaultBinding: 'Mod+Ctrl+S',
        label: 'Stage or unstage change',
      },
    ],
  },
  {
    group: 'git',
    scope: 'gitPane',
    commands: [
      { id: 'stageAllGitChanges', defaultBinding: 'Alt+Shift+S', macDefaultBinding: 'Mod+Ctrl+Shift+S' },
      { id: 'unstageAllGitChanges', defaultBinding: 'Alt+Shift+U', macDefaultBinding: 'Mod+Ctrl+Shift+U' },
    ],
  },
  {
    group: 'git',
    scope: 'gitChangeList',
    commands: [{ id: 'discardGitChange', label: 'Discard change…' }],
  },
  {
    group: 'git',
    scope: 'gitPane',
    commands: [{ id: 'discardAllGitChanges', label: 'Discard all changes…' }],
  },
  {
    group: 'git',
    scope: 'gitChangeList',
    commands: [{ id: 'openGitChangeInEditor', label: 'Open changed file in editor' }],
  },
  {
    group: 'git',
    scope: 'gitPane',
    commands: [
      { id: 'syncGitRepository' },
      { id: 'fetchGitRepository' },
      { id: 'pullGitRepository' },
      { id: 'pushGitRepository' },
      { id: 'openGitStashDialog', label: 'Stash changes…' },
      { id: 'popLatestGitStash' },
      { id: 'continueGitOperation' },
      { id: 'abortGitOperation', label: 'Abort git operation…' },
      { id: 'undoLastGitCommit', label: 'Undo last git commit (keep staged)' },
      { id: 'amendLastGitCommit', label: 'Amend last git commit (no edit)' },
      { id: 'amendLastGitCommitMessage', label: 'Amend last git commit message…' },
      { id: 'pullGitProjectRebase', label: 'Pull git repository (rebase)' },
    ],
  },
  {
    group: 'git',
    scope: 'gitMergeMessage',
    heardLocally: true,
    commands: [
      { id: 'mergeGitWorktree', defaultBinding: 'Mod+Enter' },
      { id: 'generateGitMergeMessage', defaultBinding: 'Mod+I', webDefaultBinding: 'Mod+Alt+Shift+G' },
    ],
  },
  {
    group: 'git',
    scope: 'gitDiff',
    commands: [
      {
        id: 'gitDiffNextFile',
        defaultBinding: 'Alt+J',
        macDefaultBinding: 'Mod+Ctrl+J',
        label: 'Next file in diff',
      },
      {
        id: 'gitDiffPreviousFile',
        defaultBinding: 'Alt+K',
        macDefaultBinding: 'Mod+Ctrl+K',
        label: 'Previous file in diff',
      },
      {
        id: 'gitDiffJumpToFile',
        defaultBinding: 'Mod+P',
        webDefaultBinding: 'Mod+Alt+P',
        label: 'Jump to file in diff',
      },
      {
        id: 'gitDiffNextHunk',
        defaultBinding: 'Alt+Shift+N',
        macDefaultBinding: 'Mod+Ctrl+Shift+N',
        label: 'Next change in diff',
      },
      {
        id: 'gitDiffPreviousHunk',
        defaultBinding: 'Alt+Shift+P',
        macDefaultBinding: 'Mod+Ctrl+Shift+P',
        label: 'Previous change in diff',
      },
      {
        id: 'gitDiffToggleFileCollapsed',
        defaultBinding: 'Alt+O',
        macDefaultBinding: 'Mod+Ctrl+O',
        label: 'Collapse or expand file in diff',
      },
      { id: 'gitDiffExpandAllFiles', label: 'Expand all files in diff' },
      { id: 'gitDiffCollapseAllFiles', label: 'Collapse all files in diff' },
      { id: 'gitDiffOpenFileHistory', label: 'Open history of file in diff' },
      { id: 'gitDiffBlameFile', label: 'Blame file in diff' },
    ],
  },
  {
    group: 'git',
    scope: 'pane',
    commands: [
      {
        id: 'toggleGitDiffViewMode',
        defaultBinding: 'Alt+Shift+V',
        macDefaultBinding: 'Mod+Ctrl+Shift+V',
        label: 'Toggle unified / side-by-side diff',
      },
      { id: 'copyGitCommitHash', defaultBinding: 'Mod+Shift+C', webDefaultBinding: 'Mod+Alt+Shift+C' },
      { id: 'refreshGitPane', defaultBinding: 'Alt+Shift+R', macDefaultBinding: 'Mod+Ctrl+Shift+R' },
    ],
  },
  {
    group: 'git',
    scope: 'gitHistoryList',
    commands: [
      { id: 'cherryPickGitCommit', label: 'Cherry-pick commit' },
      { id: 'checkoutGitCommit', label: 'Checkout commit (detached)' },
      { id: 'revertGitCommit', label: 'Revert commit…' },
      { id: 'resetToGitCommit', label: 'Hard reset to commit…' },
      { id: 'createGitBranchAtCommit', label: 'Create branch at commit…' },
      { id: 'createGitTagAtCommit', label: 'Create tag at commit…' },
    ],
  },
  {
    group: 'git',
    scope: 'pane',
    commands: [
      { id: 'toggleGitBlameIgnoreWhitespace', label: 'Ignore whitespace in blame' },
      { id: 'gitCommitGraphFilterBranches', label: 'Filter branches in commit graph' },
    ],
  },
  {
    group: 'git',
    scope: 'gitConflictEditor',
    heardLocally: true,
    commands: [
      {
        id: 'gitConflictPreviousConflict',
        defaultBinding: 'Alt+P',
        macDefaultBinding: 'Mod+Ctrl+P',
        label: 'Previous conflict',
      },
      {
        id: 'gitConflictNextConflict',
        defaultBinding: 'Alt+N',
        macDefaultBinding: 'Mod+Ctrl+N',
        label: 'Next conflict',
      },
      {
        id: 'gitConflictAcceptOurs',
        defaultBinding: 'Alt+O',
        macDefaultBinding: 'Mod+Ctrl+O',
        label: 'Use ours for the active conflict',
      },
      {
        id: 'gitConflictAcceptTheirs',
        defaultBinding: 'Alt+T',
        macDefaultBinding: 'Mod+Ctrl+T',
        label: 'Use theirs for the active conflict',
      },
      {
        id: 'gitConflictAcceptBoth',
        defaultBinding: 'Alt+B',
        macDefaultBinding: 'Mod+Ctrl+B',
        label: 'Keep both for the active conflict',
      },
      { id: 'gitConflictAcceptAllOurs', label: 'Use ours for all conflicts' },
      { id: 'gitConflictAcceptAllTheirs', label: 'Use theirs for all conflicts' },
      { id: 'gitConflictAcceptAllBoth', label: 'Keep both for all conflicts' },
      {
        id: 'saveGitConflictResolution',
        defaultBinding: 'Mod+S',
        label: 'Save and stage conflict resolution',
      },
      { id: 'undoGitConflictEdit', defaultBinding: 'Mod+Z', label: 'Undo conflict edit' },
      { id: 'redoGitConflictEdit', defaultBinding: 'Mod+Shift+Z', label: 'Redo conflict edit' },
      { id: 'redoGitConflictEditAlt', defaultBinding: 'Mod+Y', label: 'Redo conflict edit (alt)' },
      { id: 'toggleGitConflictBase', label: 'Show or hide the merge base' },
    ],
  },
  {
    group: 'git',
    scope: 'pullRequestComposer',
    heardLocally: true,
    commands: [{ id: 'submitPullRequestComment', defaultBinding: 'Mod+Enter' }],
  },
  {
    group: 'git',
    scope: 'pullRequestDiff',
    commands: [
      {
        id: 'pullRequestDiffNextFile',
        defaultBinding: 'Alt+J',
        macDefaultBinding: 'Mod+Ctrl+J',
        label: 'Next file in pull request',
      },
      {
        id: 'pullRequestDiffPreviousFile',
        defaultBinding: 'Alt+K',
        macDefaultBinding: 'Mod+Ctrl+K',
        label: 'Previous file in pull request',
      },
      {
        id: 'pullRequestDiffNextThread',
        defaultBinding: 'Alt+N',
        macDefaultBinding: 'Mod+Ctrl+N',
        label: 'Next review thread',
      },
      {
        id: 'pullRequestDiffPreviousThread',
        defaultBinding: 'Alt+P',
        macDefaultBinding: 'Mod+Ctrl+P',
        label: 'Previous review thread',
      },
      {
        id: 'pullRequestDiffToggleViewed',
        defaultBinding: 'Alt+V',
        macDefaultBinding: 'Mod+Ctrl+V',
        label: 'Mark pull request file as viewed',
      },
    ],
  },
  {
    group: 'git',
    scope: 'pullRequestPane',
    commands: [
      {
        id: 'pullRequestDiffRefresh',
        defaultBinding: 'Alt+Shift+R',
        macDefaultBinding: 'Mod+Ctrl+Shift+R',
        label: 'Refresh pull request',
      },
    ],
  },
  {
    group: 'git',
    scope: 'pullRequestDiff',
    commands: [
      {
        id: 'pullRequestDiffJumpToFile',
        defaultBinding: 'Mod+P',
        webDefaultBinding: 'Mod+Alt+P',
        label: 'Jump to file in pull request',
      },
      {
        id: 'pullRequestDiffNextHunk',
        defaultBinding: 'Alt+Shift+N',
        macDefaultBinding: 'Mod+Ctrl+Shift+N',
        label: 'Next change in pull request',
      },
      {
        id: 'pullRequestDiffPreviousHunk',
        defaultBinding: 'Alt+Shift+P',
        macDefaultBinding: 'Mod+Ctrl+Shift+P',
        label: 'Previous change in pull request',
      },
      {
        id: 'pullRequestDiffToggleFileCollapsed',
        defaultBinding: 'Alt+O',
        macDefaultBinding: 'Mod+Ctrl+O',
        label: 'Collapse or expand pull request file',
      },
      { id: 'pullRequestDiffExpandAllFiles', label: 'Expand all pull request files' },
      { id: 'pullRequestDiffCollapseAllFiles', label: 'Collapse all pull request files' },
    ],
  },
  {
    group: 'git',
    scope: 'pullRequestSemanticChanges',
    commands: [
      {
        id: 'pullRequestSemanticChangesNextGroup',
        defaultBinding: 'Alt+J',
        macDefaultBinding: 'Mod+Ctrl+J',
        label: 'Next group in semantic changes',
      },
      {
        id: 'pullRequestSemanticChangesPreviousGroup',
        defaultBinding: 'Alt+K',
        macDefaultBinding: 'Mod+Ctrl+K',
        label: 'Previous group in semantic changes',
      },
      {
        id: 'pullRequestSemanticChangesOpenGroupList',
        defaultBinding: 'Alt+G',
        macDefaultBinding: 'Mod+Ctrl+G',
        label: 'Open semantic review group list',
      },
    ],
  },
  {
    group: 'git',
    scope: 'pullRequestDiff',
    commands: [
      {
        id: 'pullRequestReviewToggleThreadResolved',
        defaultBinding: 'Alt+X',
        macDefaultBinding: 'Mod+Ctrl+X',
        label: 'Resolve or unresolve review thread',
      },
      {
        id: 'pullRequestReviewReplyToThread',
        defaultBinding: 'Alt+R',
        macDefaultBinding: 'Mod+Ctrl+R',
        label: 'Reply to review thread',
      },
      {
        id: 'pullRequestDiffToggleResolvedThreads',
        defaultBinding: 'Alt+H',
        macDefaultBinding: 'Mod+Ctrl+H',
        label: 'Show or hide resolved review threads',
      },
      {
        id: 'pullRequestDiffOpenCommentsList',
        defaultBinding: 'Alt+L',
        macDefaultBinding: 'Mod+Ctrl+L',
        label: 'Open review comments list',
      },
      { id: 'pullRequestReviewSubmitComment', label: 'Submit review as comment', onlyByKey: true },
      { id: 'pullRequestReviewApprove', label: 'Submit review: approve', onlyByKey: true },
      { id: 'pullRequestReviewRequestChanges', label: 'Submit review: request changes', onlyByKey: true },
      { id: 'pullRequestReviewDiscard', label: 'Discard pending review', onlyByKey: true },
      { id: 'pullRequestReviewThreadToAi', label: 'Add review thread to AI prompt' },
      { id: 'pullRequestDiffOpenFileInEditor', label: 'Open active file in editor' },
    ],
  },
  {
    group: 'git',
    scope: 'pullRequestComposer',
    heardLocally: true,
    commands: [
      { id: 'cancelPullRequestComposer', defaultBinding: 'Escape', label: 'Close empty review comment box' },
      { id: 'pullRequestReviewAddSingleComment', label: 'Add single review comment' },
    ],
  },
  {
    group: 'git',
    scope: 'pullRequestPane',
    commands: [
      {
        id: 'pullRequestNextTab',
        defaultBinding: 'Ctrl+PageDown',
        macDefaultBinding: 'Mod+Alt+]',
        webDefaultBinding: 'Mod+Alt+PageDown',
        label: 'Next pull request tab',
        leadsToPane: true,
      },
      {
        id: 'pullRequestPreviousTab',
        defaultBinding: 'Ctrl+PageUp',
        macDefaultBinding: 'Mod+Alt+[',
        webDefaultBinding: 'Mod+Alt+PageUp',
        label: 'Previous pull request tab',
        leadsToPane: true,
      },
      {
        id: 'pullRequestComment',
        defaultBinding: 'Alt+C',
        macDefaultBinding: 'Mod+Ctrl+C',
        label: 'Comment on pull request',
      },
    ],
  },
  {
    group: 'git',
    scope: 'pullRequestDialog',
    heardLocally: true,
    commands: [
      { id: 'submitPullRequestDialog', defaultBinding: 'Mod+Enter', label: 'Confirm pull request dialog' },
    ],
  },
  {
    group: 'git',
    scope: 'pullRequestPane',
    commands: [
      { id: 'pullRequestAddToAiPrompt', label: 'Add pull request to AI prompt' },
      { id: 'pullRequestReviewWithAi', label: 'Review pull request with AI', onlyByKey: true },
      { id: 'pullRequestAddressReviewComments', label: 'Address review comments' },
      { id: 'pullRequestOpenOnGitHub', label: 'Open pull request in browser' },
      { id: 'pullRequestMerge', label: 'Merge pull request…', onlyByKey: true },
      { id: 'pullRequestCheckOut', label: 'Check out pull request', onlyByKey: true },
      {
        id: 'pullRequestCheckOutInNewEnvironment',
        label: 'Check out pull request in new environment',
        onlyByKey: true,
      },
      { id: 'pullRequestEdit', label: 'Edit pull request…' },
      { id: 'pullRequestCopyLink', label: 'Copy pull request link' },
    ],
  },
  {
    group: 'git',
    scope: 'explorerTree',
    commands: [
      { id: 'runGitProjectRemoteAction', label: 'Push, pull or sync explorer project' },
      { id: 'checkoutExplorerGitBranch', label: 'Check out explorer branch' },
      { id: 'createGitBranchFromRow', label: 'Create branch from explorer row' },
      { id: 'deleteExplorerGitBranch', label: 'Delete explorer branch…' },
      { id: 'openPullRequestChanges', defaultBinding: 'Shift+Enter' },
      { id: 'checkoutPullRequestRow', label: 'Check out pull request of explorer row' },
      { id: 'checkoutPullRequestRowEnv', label: 'Check out pull request of explorer row in new environment' },
      { id: 'markExplorerRowRead', label: 'Mark explorer pull requests as read' },
      { id: 'openExplorerRowInBrowser' },
    ],
  },
  {
    group: 'automation',
    scope: 'automationPane',
    commands: [
      {
        id: 'undoAutomationGraph',
        defaultBinding: 'Mod+Z',
        label: 'Undo automation graph edit',
        heardLocally: true,
      },
      {
        id: 'redoAutomationGraph',
        defaultBinding: 'Mod+Shift+Z',
        label: 'Redo automation graph edit',
        heardLocally: true,
      },
      {
        id: 'redoAutomationGraphAlt',
        defaultBinding: 'Mod+Y',
        label: 'Redo automation graph edit (alt)',
        heardLocally: true,
      },
      {
        id: 'deleteAutomationNode',
        defaultBinding: 'Delete',
        label: 'Delete selected automation node or edge',
        heardLocally: true,
      },
      {
        id: 'deleteAutomationNodeAlt',
        defaultBinding: 'Backspace',
        label: 'Delete selected automation node or edge (Backspace)',
        heardLocally: true,
      },
      {
        id: 'openAutomationAddNodePalette',
        defaultBinding: 'Mod+N',
        webDefaultBinding: 'Mod+Alt+N',
        heardLocally: true,
      },
      {
        id: 'modifyAutomationGraphWithAi',
        defaultBinding: 'Mod+I',
        webDefaultBinding: 'Mod+Alt+Shift+G',
        heardLocally: true,
      },
      { id: 'fireSelectedAutomationTrigger', defaultBinding: 'Mod+Enter' },
      { id: 'duplicateAutomationNode', defaultBinding: 'Mod+D', webDefaultBinding: '' },
      { id: 'copyAutomationNode', defaultBinding: 'Mod+C' },
      { id: 'pasteAutomationNode', defaultBinding: 'Mod+V', onlyByKey: true },
      { id: 'fitAutomationView', defaultBinding: 'Shift+1', label: 'Fit automation canvas to view' },
      { id: 'tidyAutomationGraph', defaultBinding: 'Alt+Shift+F', macDefaultBinding: 'Mod+Ctrl+Shift+F' },
      { id: 'toggleAutomationEnabled', label: 'Enable or disable automation' },
      { id: 'openAutomationDebugRuns' },
      { id: 'zoomInAutomationCanvas', label: 'Zoom automation canvas in' },
      { id: 'zoomOutAutomationCanvas', label: 'Zoom automation canvas out' },
      { id: 'disconnectAutomationNode' },
      {
        id: 'renameAutomation',
        defaultBinding: 'F2',
        macDefaultBinding: 'Mod+Ctrl+E',
        label: 'Edit automation details',
      },
      { id: 'openAutomationDiagnostics' },
    ],
  },
  {
    group: 'app',
    scope: 'workspace',
    commands: [{ id: 'openTaskBoard', label: 'View all tasks', worksInFields: true }],
  },
  {
    group: 'app',
    scope: 'taskComposer',
    heardLocally: true,
    commands: [{ id: 'submitTaskComment', defaultBinding: 'Mod+Enter' }],
  },
  {
    group: 'app',
    scope: 'taskPane',
    heardLocally: true,
    commands: [
      {
        id: 'saveTaskEdit',
        defaultBinding: 'Mod+Enter',
        label: 'Save task title, description or comment edit',
      },
    ],
  },
  {
    group: 'app',
    scope: 'taskDraft',
    heardLocally: true,
    commands: [{ id: 'createTask', defaultBinding: 'Mod+Enter', label: 'Create draft task' }],
  },
  {
    group: 'app',
    scope: 'taskPane',
    heardLocally: true,
    commands: [{ id: 'advanceTask', label: 'Move task to its next step' }],
  },
  {
    group: 'app',
    scope: 'taskBoard',
    heardLocally: true,
    commands: [
      {
        id: 'newTask',
        defaultBinding: 'Mod+N',
        webDefaultBinding: 'Mod+Alt+N',
        label: 'New task (on a task board)',
        worksInFields: true,
      },
    ],
  },
  {
    group: 'app',
    scope: 'pane',
    commands: [{ id: 'createTaskFromSelection' }],
  },
] as const satisfies readonly CommandsOfScope[]
