import { LOCAL_ENV_ID } from '@shared/project-envs.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import type { Velmora } from '../useVelmora.ts'

/** What is said to be of the project shows its own folder, or the worktree that is meant, wherever the tab has it. */
export async function openProjectCommitPane(
  store: Pick<
    Velmora,
    | 'getActiveEnvId'
    | 'getPaneEnvLocation'
    | 'openGitCommitPaneInDedicatedTab'
    | 'pinPaneEnv'
    | 'setActiveEnv'
    | 'state'
  >,
  { id, name, path }: Project,
  envId = LOCAL_ENV_ID,
): Promise<void> {
  const pane = await store.openGitCommitPaneInDedicatedTab(id, path, `Git · ${name}`)
  const place = pane && store.getPaneEnvLocation(pane.tabId, pane.paneId)
  if (!place || place.envId === envId) return
  // A tab that shows nothing else goes there as a whole.
  if (findTab(store.state, pane.tabId)?.root?.kind === 'terminal')
    return store.setActiveEnv(pane.tabId, id, envId)
  const isTabThere = store.getActiveEnvId(pane.tabId, id) === envId
  store.pinPaneEnv(pane.tabId, pane.paneId, isTabThere ? null : envId, true)
}
