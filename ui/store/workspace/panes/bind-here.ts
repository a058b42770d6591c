import type { Project } from '@shared/contract/workspace.ts'
import { findEnv } from '@shared/project-envs.ts'
import { createProjectShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingEnvId } from '@/model/workspace/panes/pane-environments.ts'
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
/** The worktree in which the scripts of a list open, by the name that panes give it; null for the project's own folder. */
export function findWorktreeHere(
  store: Whereabouts & Pick<ProjectEnvs, 'getProjectEnvs'>,
  project: Project,
): string | null {
  const envId = getBindingEnvId(bindHere(store, createProjectShellBinding(project)))
  const env = findEnv(store.getProjectEnvs(project.id), envId)
  return env?.kind === 'worktree' ? env.label : null
}
