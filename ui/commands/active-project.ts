import type { Project } from '@shared/contract/workspace.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { palette } from './palette/palette-store.ts'
import { findFocusedExplorerTree } from './shortcuts/registries.ts'
import { createShortcutTarget } from './shortcuts/shortcut-target.ts'

/**
 * Returns the active project, on which keyboard commands, the palette and the assistant act if none is named: that of the focused
 * explorer row, of the active pane, the one that an empty tab names, or the one whose tabs are shown. In the inbox, it is the
 * project of the selected item, because rows and panes are hidden there. A command that isn't possible in this project says so. It
 * never looks for a project in which it would be.
 */
export function resolveProjectFromCandidates(store: Velmora): Project | null {
  const { data, inboxPaneId, inboxPreview } = store.state
  const tab = store.activeTab.value
  const wanted = store.inboxOpen.value
    ? [store.getProjectForBinding(store.getPaneBinding(inboxPaneId ?? inboxPreview?.tab.root?.id ?? ''))?.id]
    : [
        // The open palette has the focus itself, and remembers the row that had it.
        palette.open ? palette.rowProjectId : findFocusedExplorerTree()?.focusedRowProjectId(),
        createShortcutTarget(store).getActivePaneProjectId(),
        tab && !tab.root ? store.findTabProject(tab)?.id : null,
        store.activeSpace.value,
      ]
  const [found] = wanted.flatMap(projectId => data.projects.find(({ id }) => id === projectId) ?? [])
  return found ?? (data.projects.length === 1 ? data.projects[0]! : null)
}
export const getPaletteProjectId = (store: Velmora): string | null =>
  resolveProjectFromCandidates(store)?.id ?? null

/** Creates a keyboard command for the active project. If several projects are open and none is active, the person is told. */
export const onActiveProject = (store: Velmora, act: (project: Project) => unknown) => (): boolean => {
  const project = resolveProjectFromCandidates(store)
  if (project) void act(project)
  else if (store.state.data.projects.length)
    useToastQueue().add({
      id: 'no-active-project',
      title: 'Which project?',
      description: 'Go to a pane of the project, or select it in the explorer.',
    })
  return store.state.data.projects.length > 0
}
