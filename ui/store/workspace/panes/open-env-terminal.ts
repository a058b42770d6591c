import { findEnv } from '@shared/project-envs.ts'
import {
  createProjectShellBinding,
  createShellBindingInstance,
} from '@shared/workspace/pane-binding-factories.ts'
import { retargetBindingToEnv } from '@/model/workspace/panes/pane-environments.ts'
import { attempt } from '../../app/attempt.ts'
import type { Velmora } from '../../useVelmora.ts'

type Store = Pick<Velmora, 'getProjectById' | 'getProjectEnvs' | 'openPane' | 'state'>

/** A fresh terminal in an environment of the project, in a tab of its own. */
export function openEnvTerminal(store: Store, projectId: string, envId: string): void {
  const project = store.getProjectById(projectId)
  const env = findEnv(store.getProjectEnvs(projectId), envId)
  if (!project || !env) return
  const shell = createShellBindingInstance(createProjectShellBinding(project))
  const binding = retargetBindingToEnv(shell, env, [project.path])
  void attempt(store.state, store.openPane({ binding, placement: { mode: 'newTab' } }))
}
