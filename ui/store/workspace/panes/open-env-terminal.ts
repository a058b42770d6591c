/*
 * Opens a terminal in a chosen environment of a project, or switches a tab to that environment.
 * showEnv tries the tab first; if the tab has only panes that can't switch, showEnvTerminal
 * focuses an open terminal of the environment or has openEnvTerminal open one in a new tab.
 * Opening isn't awaited: the promise goes to attempt, so these functions return before the pane
 * exists. No terminal is created for an unknown project or environment.
 */
import { findEnv } from '@shared/project-envs.ts'
import {
  createProjectShellBinding,
  createShellBindingInstance,
} from '@shared/workspace/pane-binding-factories.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import {
  followsEnv,
  getBindingEnvId,
  retargetBindingToEnv,
} from '@/model/workspace/panes/pane-environments.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { findPaneShowing } from '@/model/workspace/panes/pane-lookups.ts'
import { attempt } from '../../app/attempt.ts'
import type { Velmora } from '../../useVelmora.ts'

type Store = Pick<Velmora, 'focusPane' | 'getProjectById' | 'getProjectEnvs' | 'openPane' | 'state'>
type Switching = Store & Pick<Velmora, 'activateTab' | 'getPaneProject' | 'setActiveEnv'>

export function openEnvTerminal(store: Store, projectId: string, envId: string): void {
  const project = store.getProjectById(projectId)
  const env = findEnv(store.getProjectEnvs(projectId), envId)
  if (!project || !env) return
  const shell = createShellBindingInstance(createProjectShellBinding(project))
  const binding = retargetBindingToEnv(shell, env, [project.path])
  void attempt(store.state, store.openPane({ binding, placement: { mode: 'newTab' } }))
}
export function showEnvTerminal(store: Store, projectId: string, envId: string): void {
  // Only workspace tabs are searched, whichever of them is active.
  const tabs = store.state.tabs.filter(({ kind }) => kind === 'workspace')
  const open = findPaneShowing(
    tabs,
    shown => shown.kind === 'shell' && shown.projectId === projectId && getBindingEnvId(shown) === envId,
  )
  if (open) store.focusPane(open.tabId, open.paneId)
  else openEnvTerminal(store, projectId, envId)
}
/** Switches a tab to a worktree. If none of its panes can switch, opens a terminal there instead. */
export function showEnv(store: Switching, tabId: string, projectId: string, envId: string): void {
  const tab = findWorkspaceTab(store.state, tabId)
  // A missing tab and an empty one both count as a tab without panes.
  const isShown = listLayoutPanes(tab?.root ?? null).some(
    pane => followsEnv(pane.binding) && store.getPaneProject(pane)?.id === projectId,
  )
  // An empty tab takes the environment too, before its terminal opens below. A tab whose panes
  // can't switch keeps its own.
  if (tab && (isShown || !tab.root)) store.setActiveEnv(tab.id, projectId, envId)
  // If the worktree was active already, the user wants to see its tab.
  if (tab && isShown) return store.activateTab(tab.id)
  if (tab?.root) return showEnvTerminal(store, projectId, envId)
  // Only an empty or missing tab gets here.
  const project = store.getProjectById(projectId)
  const env = findEnv(store.getProjectEnvs(projectId), envId)
  if (!project || !env) return
  const binding = retargetBindingToEnv(createProjectShellBinding(project), env, [project.path])
  void attempt(store.state, store.openPane({ binding, placement: { mode: 'activeTab' } }))
}
