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
 * A list says only what: the place is where the pane in use works, or else where its tab shows the project. A pane may
 * stand beside others of another environment. A phone shows no pane beside its lists: there they mean the project's own
 * folder, whatever was looked at before.
 */
export function bindHere<T extends PaneBinding>(store: Whereabouts, binding: T): T {
  const tab = useLayoutMode().isMobile.value ? null : store.activeTab.value
  if (!tab) return binding
  return store.bindInTab(store.tabSeenFrom(tab, store.activePaneId.value), binding) as T
}
/** To drag it out of such a list. */
export const dragFromHere = (store: Whereabouts, binding: PaneBinding): WorkspaceDrag => ({
  kind: 'binding',
  binding,
  envId: getBindingEnvId(bindHere(store, binding)),
})
type Envs = Pick<ProjectEnvs, 'getProjectEnvs'>
/** Where that is. */
export function findEnvHere(store: Whereabouts & Envs, project: Project): WorktreeEnv | null {
  const envId = getBindingEnvId(bindHere(store, createProjectShellBinding(project)))
  return findEnv(store.getProjectEnvs(project.id), envId)
}
/** The worktree in which the scripts of a list open, by the name that panes give it; null for the project's own folder. */
export function findWorktreeHere(store: Whereabouts & Envs, project: Project): string | null {
  const env = findEnvHere(store, project)
  return env?.kind === 'worktree' ? env.label : null
}
