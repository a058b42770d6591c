import type { DropdownMenuItem } from '@nuxt/ui'
import { toErrorMessage } from '@shared/errors.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { type ScriptsRow, scriptsRowShell } from '@/model/explorer/scripts-tree.ts'
import { useLocateProjectFolder } from '@/store/workspace/locate-project-folder.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useProjectMenu } from './useProjectMenu.ts'

export interface ScriptsRowActions {
  labelOf: (row: ScriptsRow) => string
  activate: (row: ScriptsRow) => void
  menuOf: (row: ScriptsRow) => DropdownMenuItem[][]
  /** A new terminal at the place of the row. */
  openTerminal: (row: ScriptsRow) => void
  /** What is dragged into the workspace with the row, if anything. */
  bindingOf: (row: ScriptsRow) => PaneBinding | null
}

/** What the rows of the scripts panel do. */
export function useScriptsRowActions(): ScriptsRowActions {
  const store = useVelmora()
  const { locate } = useLocateProjectFolder()
  const projectMenu = useProjectMenu()
  const kbds = useShortcutKbds()
  const attempt = (work: Promise<unknown>) =>
    void work.catch((error: unknown) => (store.state.error = toErrorMessage(error)))

  function openTerminal(row: ScriptsRow): void {
    const shell = scriptsRowShell(row)
    if (shell) attempt(store.openShellInNewDedicatedTab(shell))
  }
  function pinItem(row: ScriptsRow): DropdownMenuItem[] {
    if (row.kind !== 'group' && row.kind !== 'script' && row.kind !== 'terminal') return []
    const noun = row.kind === 'group' ? (row.group.sourceType === 'node' ? 'package' : 'group') : row.kind
    const toggle = {
      group: store.togglePinnedGroup,
      script: store.togglePinnedScript,
      terminal: store.togglePinnedShell,
    }[row.kind]
    return [
      {
        label: `${row.pinned ? 'Unpin' : 'Pin'} ${noun}`,
        icon: row.pinned ? 'i-lucide-pin-off' : 'i-lucide-pin',
        kbds: kbds('toggleExplorerRowPinned'),
        onSelect: () => toggle(row.id),
      },
    ]
  }

  return {
    openTerminal,
    labelOf(row) {
      switch (row.kind) {
        case 'project':
          return row.project.name
        case 'group':
          return row.group.label
        case 'terminal':
          return row.binding.label
        case 'dashboard':
          return row.dashboard.name
        case 'script':
        case 'section':
          return row.label
        case 'toggle':
          return row.hidden ? `Show ${row.hidden} more` : 'Show less'
        case 'add-script':
          return 'Add script'
        case 'folder-missing':
          return 'Folder missing'
      }
    },
    activate(row) {
      if ('expanded' in row) store.setExplorerRowExpanded(row.id, !row.expanded)
      else if (row.kind === 'script') attempt(store.openScriptInDedicatedTab(row.scriptId))
      else if (row.kind === 'terminal') attempt(store.openShellInDedicatedTab(row.binding))
      else if (row.kind === 'dashboard') store.openDashboard(row.id)
      else if (row.kind === 'toggle') store.toggleExplorerList(row.listId)
      else if (row.kind === 'add-script') store.createProjectScript(row.projectId!)
      else attempt(locate(row.projectId!))
    },
    menuOf(row) {
      switch (row.kind) {
        case 'project':
          return projectMenu(row.project)
        case 'group':
          return [
            [
              {
                label: 'Open terminal',
                icon: 'i-lucide-square-terminal',
                kbds: kbds('openExplorerRowTerminal'),
                class: 'pane-open-target',
                onSelect: () => openTerminal(row),
              },
            ],
            pinItem(row),
          ]
        case 'script': {
          const { scriptId, projectId } = row
          return [
            [
              {
                label: 'Open',
                icon: 'i-lucide-square-play',
                onSelect: () => attempt(store.openScriptInDedicatedTab(scriptId)),
              },
              {
                label: 'Open in new tab',
                icon: 'i-lucide-square-plus',
                kbds: kbds('openExplorerRowInNewTab'),
                onSelect: () => attempt(store.openScriptInNewTab(scriptId)),
              },
              {
                label: 'Add to current tab',
                icon: 'i-lucide-layout-panel-left',
                onSelect: () => attempt(store.addScriptToActiveDashboard(scriptId)),
              },
            ],
            pinItem(row),
            row.custom
              ? [
                  {
                    label: 'Edit script…',
                    icon: 'i-lucide-pencil',
                    onSelect: () => store.editProjectScript(projectId!, scriptId),
                  },
                  {
                    label: 'Delete script…',
                    icon: 'i-lucide-trash-2',
                    color: 'error' as const,
                    onSelect: () => attempt(store.deleteProjectScript(projectId!, scriptId)),
                  },
                ]
              : [],
          ].filter(group => group.length)
        }
        case 'terminal':
          return [
            [
              {
                label: 'Open',
                icon: 'i-lucide-square-terminal',
                onSelect: () => attempt(store.openShellInDedicatedTab(row.binding)),
              },
              {
                label: 'New terminal here',
                icon: 'i-lucide-square-plus',
                kbds: kbds('openExplorerRowTerminal'),
                onSelect: () => openTerminal(row),
              },
              {
                label: 'Rename terminal…',
                icon: 'i-lucide-pencil',
                kbds: kbds('renameExplorerRow'),
                onSelect: () => store.promptRenameShell(row.binding),
              },
            ],
            [
              ...pinItem(row),
              { label: 'Remove from list', icon: 'i-lucide-x', onSelect: () => store.forgetShell(row.id) },
            ],
          ]
        case 'dashboard':
          return [
            [
              {
                label: 'Open',
                icon: 'i-lucide-layout-dashboard',
                onSelect: () => void store.openDashboard(row.id),
              },
            ],
            [
              {
                label: 'Delete dashboard…',
                icon: 'i-lucide-trash-2',
                color: 'error',
                onSelect: () => attempt(store.promptDeleteSavedDashboard(row.id)),
              },
            ],
          ]
        default:
          return []
      }
    },
    bindingOf(row) {
      if (row.kind === 'script') return { kind: 'script', scriptId: row.scriptId }
      return row.kind === 'terminal' ? row.binding : null
    },
  }
}
