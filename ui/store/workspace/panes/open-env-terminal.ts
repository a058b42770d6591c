import { findEnv } from '@shared/project-envs.ts'
import {
  createProjectShellBinding,
  createShellBindingInstance,
} from '@shared/workspace/pane-binding-factories.ts'
import { getBindingEnvId, retargetBindingToEnv } from '@/model/workspace/panes/pane-environments.ts'
import { findPaneShowing } from '@/model/workspace/panes/pane-lookups.ts'
import { attempt } from '../../app/attempt.ts'
import type { Velmora } from '../../useVelmora.ts'

type Store = Pick<Velmora, 'focusPane' | 'getProjectById' | 'getProjectEnvs' | 'openPane' | 'state'>

/** A fresh terminal in an environment of the project, in a tab of its own. */
export function openEnvTerminal(store: Store, projectId: string, envId: string): void {
  const project = store.getProjectById(projectId)
  const env = findEnv(store.getProjectEnvs(projectId), envId)
  if (!project || !env) return
  const shell = createShellBindingInstance(createProjectShellBinding(project))
  const binding = retargetBindingToEnv(shell, env, [project.path])
  void attempt(store.state, store.openPane({ binding, placement: { mode: 'newTab' } }))
}
/** The terminal that is open there already, in which something may have begun, or else a fresh one. */
export function showEnvTerminal(store: Store, projectId: string, envId: string): void {
  const tabs = store.state.tabs.filter(({ kind }) => kind === 'workspace')
  const open = findPaneShowing(
    tabs,
    shown => shown.kind === 'shell' && shown.projectId === projectId && getBindingEnvId(shown) === envId,
  )
  if (open) store.focusPane(open.tabId, open.paneId)
  else openEnvTerminal(store, projectId, envId)
}
