import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import type { ProjectEnvs } from '../base/project-envs.ts'
import type { WorkspaceSelectors } from '../base/workspace-selectors.ts'

export type Whereabouts = Pick<WorkspaceSelectors, 'activePaneId' | 'activeTab' | 'getProjectForBinding'> &
  Pick<ProjectEnvs, 'bindInTab' | 'getPaneEnvLocation'>

/**
 * A list says only what: the place is where the pane in use works, or else where its tab shows the project. A pane may
 * stand beside others of another environment.
 */
export function bindHere<T extends PaneBinding>(store: Whereabouts, binding: T): T {
  const tab = store.activeTab.value
  if (!tab) return binding
  const place = store.getPaneEnvLocation(tab.id, store.activePaneId.value ?? '')
  const isThere = place?.projectId === store.getProjectForBinding(binding)?.id
  const own = place && isThere ? { [place.projectId]: place.envId } : {}
  return store.bindInTab({ ...tab, activeEnvByProject: { ...tab.activeEnvByProject, ...own } }, binding) as T
}
