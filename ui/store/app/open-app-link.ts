import type { AppLink } from '@shared/app-links.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { createProjectShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import { findTab } from '@/model/workspace/tab-lookup.ts'
import type { Velmora } from '../store-slices.ts'

/** The tab of the project that was used last, or else a terminal in its folder. */
async function openProject(store: Velmora, projectId: string): Promise<void> {
  const project = store.getProjectById(projectId)
  if (!project) return
  const { state, getProjectForBinding, activateTab, openShellInDedicatedTab } = store
  const tabId = state.recentTabIds.find(id =>
    listLayoutPanes(findTab(state, id)?.root ?? null).some(
      ({ binding }) => getProjectForBinding(binding)?.id === projectId,
    ),
  )
  if (tabId) activateTab(tabId)
  else await openShellInDedicatedTab(createProjectShellBinding(project))
}

export async function openAppLink(store: Velmora, link: AppLink): Promise<void> {
  if (link.kind === 'project') await openProject(store, link.projectId)
  if (link.kind === 'settings') store.openSettingsAt(link.field)
}
