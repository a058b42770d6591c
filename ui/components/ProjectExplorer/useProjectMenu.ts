import type { DropdownMenuItem } from '@nuxt/ui'
import { toErrorMessage } from '@shared/errors.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { createProjectShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { openFileInEditor, openPathInFileManager } from '@/store/app/open-local.ts'
import { useLocateProjectFolder } from '@/store/workspace/locate-project-folder.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** What can be done with a project, wherever it is shown. */
export function useProjectMenu(): (project: Project) => DropdownMenuItem[][] {
  const store = useVelmora()
  const kbds = useShortcutKbds()
  const { locate } = useLocateProjectFolder()
  const attempt = (work: Promise<unknown>) =>
    void work.catch((error: unknown) => (store.state.error = toErrorMessage(error)))

  return project => {
    const { id, path } = project
    const missing = store.isProjectFolderMissing(id)
    return [
      missing
        ? [{ label: 'Locate folder…', icon: 'i-lucide-folder-search', onSelect: () => attempt(locate(id)) }]
        : [
            {
              label: 'Open in editor',
              icon: 'i-lucide-code',
              onSelect: () => attempt(openFileInEditor({ path })),
            },
            {
              label: 'Open folder',
              icon: 'i-lucide-folder-open',
              onSelect: () => attempt(openPathInFileManager(path)),
            },
          ],
      [
        {
          label: 'Open terminal',
          icon: 'i-lucide-square-terminal',
          kbds: kbds('openExplorerRowTerminal'),
          class: 'pane-open-target',
          disabled: missing,
          onSelect: () => attempt(store.openShellInNewDedicatedTab(createProjectShellBinding(project))),
        },
        {
          label: 'Add script…',
          icon: 'i-lucide-plus',
          disabled: missing,
          onSelect: () => store.createProjectScript(id),
        },
      ],
      [
        {
          label: 'Rescan project',
          icon: 'i-lucide-refresh-cw',
          disabled: missing || store.state.scanningProjectIds.has(id),
          onSelect: () => attempt(store.scanProject(id)),
        },
        {
          label: 'Remove project',
          icon: 'i-lucide-trash-2',
          kbds: kbds('deleteExplorerRow'),
          color: 'error',
          onSelect: () => attempt(store.removeProject(id)),
        },
      ],
    ]
  }
}
