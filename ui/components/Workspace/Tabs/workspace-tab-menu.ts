/*
 * Builds two dropdown menus as computed groups that follow the store: one for whichever tab the
 * caller passes, one for the active tab. Run entries are shared by both and are written as menu
 * entries with an action, which toItems turns into dropdown items; the per-tab menu mixes them
 * with items written out directly. Several store calls take no tab id and work on the active tab,
 * so the per-tab menu activates its own tab before it makes them.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef } from 'vue'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import type { MenuEntry, MenuGroups } from '@/model/app/menu-entry.ts'
import { canCloseTab } from '@/model/workspace/tabs/tabs.ts'
import { useVelmora, type Velmora } from '@/store/useVelmora.ts'
import { useWorkspaceListItems } from '../workspace-lists.ts'

type Kbds = (commandId: string) => string[]

type Entry = MenuEntry<() => unknown>

function runEntries(store: Velmora, tab: WorkspaceTab | null): Entry[] {
  // Each entry is off when there is no tab or the tab has no root, that is, nothing to run.
  const entry = (label: string, icon: string, command: string, run: () => unknown): Entry => ({
    label,
    icon: `i-lucide-${icon}`,
    command,
    disabled: !tab?.root,
    action() {
      // The run calls get no tab id, so the tab has to be active before run() is called; in the
      // other order, the panes of the tab active until then would be run, restarted or stopped.
      if (tab) store.activateTab(tab.id)
      return run()
    },
  })
  return [
    entry('Run all panes', 'play', 'runAllInActiveTab', store.runAllInActiveTab),
    entry('Restart all panes', 'rotate-cw', 'restartAllInActiveTab', store.restartAllInActiveTab),
    entry('Stop all panes', 'square', 'stopAllInActiveTab', store.stopAllInActiveTab),
  ]
}

function moveToSpaceItem(store: Velmora, tab: WorkspaceTab): DropdownMenuItem {
  // A tab without a spaceProjectId counts as null, which is the id of the 'Automatic' entry. So
  // exactly that entry is checked and disabled for it, while a tab with the id of a listed project
  // has that project's entry checked instead.
  const current = tab.spaceProjectId ?? null
  const space = (label: string, id: string | null): DropdownMenuItem => ({
    label,
    type: 'checkbox',
    checked: current === id,
    disabled: current === id,
    onSelect: () => store.setTabSpace(tab.id, id),
  })
  return {
    label: 'Move to space',
    icon: 'i-lucide-panels-top-left',
    children: [orderedProjects(store).map(({ id, name }) => space(name, id)), [space('Automatic', null)]],
  }
}

/** The menu of a tab. Shortcuts act on the active tab, so only its menu shows them. */
export function useWorkspaceTabMenu(
  target: () => WorkspaceTab,
  /** Returns the function that begins renaming, or null if the tab's name isn't visible. */
  renameOf: () => (() => void) | null,
): ComputedRef<DropdownMenuItem[][]> {
  const store = useVelmora()
  const allKbds = useShortcutKbds()
  const toItems = useMenuItems()
  const lists = useWorkspaceListItems()
  // target() and renameOf() are called inside the computed, so the menu is built again when the
  // tab, its label's visibility or the active tab changes, as far as these come from reactive
  // state.
  return computed(() => {
    const tab = target()
    const { activeTabId } = store.state
    const tabs = store.visibleTabs.value
    const ownKbds: Kbds = id => (tab.id === activeTabId ? allKbds(id) : [])
    const rename = renameOf()
    const naming: DropdownMenuItem[] = rename
      ? [
          {
            label: 'Rename',
            icon: 'i-lucide-pencil',
            kbds: ownKbds('renameWorkspaceTab'),
            onSelect: rename,
          },
        ]
      : []
    // One of two entries is added, never both: a tab with a dashboardId edits its dashboard, any
    // other offers to save itself as one.
    naming.push(
      tab.dashboardId
        ? {
            label: 'Edit dashboard…',
            icon: 'i-lucide-square-pen',
            onSelect: () => store.promptRenameDashboard(tab.id),
          }
        : {
            label: 'Save as dashboard…',
            icon: 'i-lucide-save',
            disabled: !tab.root,
            onSelect() {
              // promptSaveDashboard takes no tab id, so this tab is made active first. The
              // template prompt below is given the id and leaves the active tab as it is.
              store.activateTab(tab.id)
              store.promptSaveDashboard()
            },
          },
    )
    naming.push({
      label: 'Save as template…',
      icon: 'i-lucide-bookmark-plus',
      kbds: ownKbds('saveWorkspaceAsTemplate'),
      disabled: !tab.root,
      onSelect: () => store.promptSaveTemplate(tab.id),
    })
    // Both entries are judged by the visible tabs. With A, B and C visible, closing to the right
    // is off for C only; with A alone, both are off.
    const closing: DropdownMenuItem[] = [
      {
        label: 'Close other tabs',
        icon: 'i-lucide-panel-top-close',
        kbds: ownKbds('closeOtherWorkspaceTabs'),
        disabled: tabs.length < 2,
        onSelect: () => void store.closeOtherTabs(tab.id),
      },
      {
        label: 'Close tabs to the right',
        icon: 'i-lucide-arrow-right-to-line',
        kbds: ownKbds('closeWorkspaceTabsToRight'),
        disabled: tabs.at(-1)?.id === tab.id,
        onSelect: () => void store.closeTabsToTheRight(tab.id),
      },
    ]
    const end: DropdownMenuItem[] = [
      {
        label: 'Close',
        icon: 'i-lucide-x',
        kbds: ownKbds('closeCurrentTab'),
        disabled: !canCloseTab(tab, tabs),
        onSelect: () => void store.closeTab(tab.id),
      },
    ]
    // Deleting is offered only for a tab that belongs to a dashboard, and stands after Close in
    // the same group.
    if (tab.dashboardId)
      end.push({
        label: 'Delete dashboard…',
        icon: 'i-lucide-trash-2',
        color: 'error',
        onSelect: () => void store.promptDeleteDashboard(tab.id),
      })
    // 'New workspace' doesn't depend on this tab, so it shows its shortcut in the menu of an
    // inactive tab too, unlike 'Duplicate tab'.
    const opening: DropdownMenuItem[] = [
      moveToSpaceItem(store, tab),
      {
        label: 'Duplicate tab',
        icon: 'i-lucide-copy',
        kbds: ownKbds('duplicateWorkspaceTab'),
        disabled: !tab.root,
        onSelect: () => store.duplicateTab(tab.id),
      },
      {
        label: 'New workspace',
        icon: 'i-lucide-square-plus',
        kbds: allKbds('newWorkspace'),
        onSelect: () => void store.newWorkspace(),
      },
      ...lists.submenus.value,
    ]
    // toItems works on a list of groups, so the single run group is wrapped in an array and the
    // result is spread among the ready-made groups.
    return [naming, ...toItems([runEntries(store, tab)], act => act()), opening, closing, end]
  })
}

export function useActiveTabMenu(): ComputedRef<DropdownMenuItem[][]> {
  const store = useVelmora()
  const toItems = useMenuItems()
  return computed(() => {
    // There may be no active tab. Then isDashboard is false, and the entries that need a root are
    // disabled through the optional chaining.
    const tab = store.activeTab.value
    const isDashboard = tab?.kind === 'dashboard'
    // Shared by the entries that need a project: without projects they are disabled. 'New custom
    // script' doesn't spread it and so stays enabled.
    const newPane = { opensPane: true, disabled: !store.state.data.projects.length }
    const saving: Entry = isDashboard
      ? {
          label: 'Edit dashboard',
          icon: 'i-lucide-square-pen',
          // tab.id needs no null check here, because isDashboard can be true only if there is a
          // tab.
          action: () => store.promptRenameDashboard(tab.id),
        }
      : {
          label: 'Save as dashboard',
          icon: 'i-lucide-save',
          disabled: !tab?.root,
          action: () => store.promptSaveDashboard(),
        }
    const groups: MenuGroups<() => unknown> = [
      [
        {
          ...newPane,
          label: 'New terminal',
          icon: 'i-lucide-terminal',
          command: 'newTerminalInActiveTab',
          action: () => store.newTerminalInActiveTab(),
        },
        {
          label: 'New custom script',
          icon: 'i-lucide-square-terminal',
          action: () => store.createCustomScriptInActiveTab(),
        },
        {
          ...newPane,
          label: 'New AI agent',
          icon: 'i-lucide-bot',
          command: 'newAiPaneInActiveTab',
          action: () => store.newAiPaneInActiveTab(),
        },
        {
          ...newPane,
          label: 'New Git commit pane',
          icon: 'i-lucide-git-commit-vertical',
          action: () => store.newGitCommitPaneInActiveTab(),
        },
        {
          ...newPane,
          label: 'New Git tree pane',
          icon: 'i-lucide-git-graph',
          action: () => store.newGitCommitGraphPaneInActiveTab(),
        },
        {
          ...newPane,
          label: 'New automation',
          icon: 'i-lucide-workflow',
          action: () => store.createAutomationForActiveProject('activeTab'),
        },
      ],
      runEntries(store, tab),
      [saving],
      [
        {
          label: 'Save as template…',
          icon: 'i-lucide-bookmark-plus',
          command: 'saveWorkspaceAsTemplate',
          disabled: !tab?.root,
          action: () => store.promptSaveTemplate(),
        },
        {
          label: 'Apply template…',
          icon: 'i-lucide-bookmark-check',
          command: 'applyWorkspaceTemplate',
          action: () => store.promptApplyTemplate(),
        },
        {
          label: 'Manage templates…',
          icon: 'i-lucide-bookmark',
          action: () => store.openManageTemplates(),
        },
      ],
      [
        {
          label: isDashboard ? 'Delete dashboard...' : 'Delete workspace...',
          icon: 'i-lucide-trash-2',
          color: 'error',
          disabled: !isDashboard && store.state.tabs.length < 2,
          // A dashboard can be deleted even as the last tab. Any other workspace needs a second
          // one: with one tab in state.tabs the entry is disabled, with two it is enabled.
          action: () => store.promptDeleteActiveTab(),
        },
      ],
    ]
    // Each action is a function here, so running an entry means just calling it.
    return toItems(groups, act => act())
  })
}
