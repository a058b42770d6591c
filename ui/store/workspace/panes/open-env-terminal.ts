import { PROJECT_FOLDER_HAS } from '@shared/errors.ts'
import { findEnv, LOCAL_ENV_ID, worktreeEnvId } from '@shared/project-envs.ts'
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

/** Opens a terminal where one can settle what a merge was refused for: in the folder that the refusal names, or else in the worktree. */
export function settleRefusal(
  refusal: string,
  { envId, projectId }: { envId: string; projectId: string },
): { label: string; open: (store: Store) => void } {
  const [, path] = /is checked out, in (.+)\.$/.exec(refusal) ?? []
  const isElsewhere = path !== undefined || refusal.startsWith(PROJECT_FOLDER_HAS)
  return {
    label: isElsewhere ? 'Open terminal there' : 'Open terminal in the worktree',
    open(store) {
      const isWorktree = path && findEnv(store.getProjectEnvs(projectId), worktreeEnvId(path))
      const elsewhere = isWorktree ? worktreeEnvId(path) : LOCAL_ENV_ID
      showEnvTerminal(store, projectId, isElsewhere ? elsewhere : envId)
    },
  }
}
