import type { Project } from '@shared/contract/workspace.ts'
import { findEnv } from '@shared/project-envs.ts'
import { createProjectShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingEnvId } from '@/model/workspace/panes/pane-environments.ts'
import { useLayoutMode } from '../../app/layout-mode.ts'
import type { ProjectEnvs, WorktreeEnv } from '../base/project-envs.ts'
import type { WorkspaceSelectors } from '../base/workspace-selectors.ts'
import type { WorkspaceDrag } from './pane-drag.ts'

export type Whereabouts = Pick<WorkspaceSelectors, 'activePaneId' | 'activeTab'> &
  Pick<ProjectEnvs, 'bindInTab' | 'tabSeenFrom'>

/**
 * Decides where a pane opens from a list, such as the list of scripts. It uses the worktree of the active pane, or else that of
 * the tab. A phone shows no pane beside its lists, so there it is the project's own folder.
 */
export function bindHere<T extends PaneBinding>(store: Whereabouts, binding: T): T {
  const tab = useLayoutMode().isMobile.value ? null : store.activeTab.value
  if (!tab) return binding
  return store.bindInTab(store.tabSeenFrom(tab, store.activePaneId.value), binding) as T
}
export const dragFromHere = (store: Whereabouts, binding: PaneBinding): WorkspaceDrag => ({
  kind: 'binding',
  binding,
  envId: getBindingEnvId(bindHere(store, binding)),
})
type Envs = Pick<ProjectEnvs, 'getProjectEnvs'>
/** Returns the worktree or folder in which panes open from the project's lists. */
export function findEnvHere(store: Whereabouts & Envs, project: Project): WorktreeEnv | null {
  const envId = getBindingEnvId(bindHere(store, createProjectShellBinding(project)))
  return findEnv(store.getProjectEnvs(project.id), envId)
}
/** Returns the name of the worktree in which panes open from the project's lists. Null if that is the project's own folder. */
export function findWorktreeHere(store: Whereabouts & Envs, project: Project): string | null {
  const env = findEnvHere(store, project)
  return env?.kind === 'worktree' ? env.label : null
}
