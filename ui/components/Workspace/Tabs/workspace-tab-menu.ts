import type { DropdownMenuItem } from '@nuxt/ui'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef } from 'vue'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { canCloseTab } from '@/model/workspace/tabs/tabs.ts'
import { useVelmora, type Velmora } from '@/store/useVelmora.ts'
import { useWorkspaceListItems } from '../workspace-lists.ts'
import { attempt } from '@/store/app/attempt.ts'

type Kbds = (commandId: string) => string[]

function runItems(store: Velmora, kbds: Kbds, tab: WorkspaceTab | null): DropdownMenuItem[] {
  const act = (work: () => Promise<void>) => () => {
    if (tab) store.activateTab(tab.id)
    void attempt(store.state, work)
  }
  const disabled = !tab?.root
  return [
    {
      label: 'Run all panes',
      icon: 'i-lucide-play',
      kbds: kbds('runAllInActiveTab'),
      disabled,
      onSelect: act(store.runAllInActiveTab),
    },
    {
      label: 'Restart all panes',
      icon: 'i-lucide-rotate-cw',
      kbds: kbds('restartAllInActiveTab'),
      disabled,
      onSelect: act(store.restartAllInActiveTab),
    },
    {
      label: 'Stop all panes',
      icon: 'i-lucide-square',
      kbds: kbds('stopAllInActiveTab'),
      disabled,
      onSelect: act(store.stopAllInActiveTab),
    },
  ]
}

function moveToSpaceItem(store: Velmora, tab: WorkspaceTab): DropdownMenuItem {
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

/** What can be done with a tab. Some keys act on the shown tab only, so only there they are taught. */
export function useWorkspaceTabMenu(
  target: () => WorkspaceTab,
  /** Null where the tab's name isn't written. */
  renameOf: () => (() => void) | null,
): ComputedRef<DropdownMenuItem[][]> {
  const store = useVelmora()
  const allKbds = useShortcutKbds()
  const lists = useWorkspaceListItems()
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
    if (tab.dashboardId)
      end.push({
        label: 'Delete dashboard…',
        icon: 'i-lucide-trash-2',
        color: 'error',
        onSelect: () => void store.promptDeleteDashboard(tab.id),
      })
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
    return [naming, runItems(store, allKbds, tab), opening, closing, end]
  })
}

/** What can be done with the shown tab, and what can be opened in it. */
export function useActiveTabMenu(): ComputedRef<DropdownMenuItem[][]> {
  const store = useVelmora()
  const kbds = useShortcutKbds()
  return computed(() => {
    const tab = store.activeTab.value
    const isDashboard = tab?.kind === 'dashboard'
    return [
      [
        {
          label: 'New terminal',
          icon: 'i-lucide-terminal',
          kbds: kbds('newTerminalInActiveTab'),
          class: 'pane-open-target',
          disabled: !store.state.data.projects.length,
          onSelect: () => void store.newTerminalInActiveTab(),
        },
        {
          label: 'New custom script',
          icon: 'i-lucide-square-terminal',
          onSelect: () => store.createCustomScriptInActiveTab(),
        },
        {
          label: 'New AI agent',
          icon: 'i-lucide-bot',
          kbds: kbds('newAiPaneInActiveTab'),
          class: 'pane-open-target',
          disabled: !store.state.data.projects.length,
          onSelect: () => void store.newAiPaneInActiveTab(),
        },
        {
          label: 'New Git commit pane',
          icon: 'i-lucide-git-commit-vertical',
          class: 'pane-open-target',
          disabled: !store.state.data.projects.length,
          onSelect: () => void store.newGitCommitPaneInActiveTab(),
        },
        {
          label: 'New Git tree pane',
          icon: 'i-lucide-git-graph',
          class: 'pane-open-target',
          disabled: !store.state.data.projects.length,
          onSelect: () => void store.newGitCommitGraphPaneInActiveTab(),
        },
        {
          label: 'New automation',
          icon: 'i-lucide-workflow',
          class: 'pane-open-target',
          disabled: !store.state.data.projects.length,
          onSelect: () => void store.createAutomationForActiveProject('activeTab'),
        },
      ],
      runItems(store, kbds, tab),
      [
        isDashboard
          ? {
              label: 'Edit dashboard',
              icon: 'i-lucide-square-pen',
              onSelect: () => store.promptRenameDashboard(tab.id),
            }
          : {
              label: 'Save as dashboard',
              icon: 'i-lucide-save',
              disabled: !tab?.root,
              onSelect: () => store.promptSaveDashboard(),
            },
      ],
      [
        {
          label: 'Save as template…',
          icon: 'i-lucide-bookmark-plus',
          kbds: kbds('saveWorkspaceAsTemplate'),
          disabled: !tab?.root,
          onSelect: () => store.promptSaveTemplate(),
        },
        {
          label: 'Apply template…',
          icon: 'i-lucide-bookmark-check',
          kbds: kbds('applyWorkspaceTemplate'),
          onSelect: () => store.promptApplyTemplate(),
        },
        {
          label: 'Manage templates…',
          icon: 'i-lucide-bookmark',
          onSelect: () => store.openManageTemplates(),
        },
      ],
      [
        {
          label: isDashboard ? 'Delete dashboard...' : 'Delete workspace...',
          icon: 'i-lucide-trash-2',
          color: 'error',
          disabled: !isDashboard && store.state.tabs.length < 2,
          onSelect: () => void store.promptDeleteActiveTab(),
        },
      ],
    ]
  })
}
