import { isLocalEnvId, LOCAL_ENV_ID } from '@shared/project-envs.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { Velmora } from '../useVelmora.ts'

/** What is said to be of the project shows its own folder, also in a tab that has the project in a worktree. */
export async function openProjectCommitPane(
  store: Pick<Velmora, 'getPaneEnvLocation' | 'openGitCommitPaneInDedicatedTab' | 'pinPaneEnv'>,
  { id, name, path }: Project,
): Promise<void> {
  const pane = await store.openGitCommitPaneInDedicatedTab(id, path, `Git · ${name}`)
  if (pane && !isLocalEnvId(store.getPaneEnvLocation(pane.tabId, pane.paneId)?.envId))
    store.pinPaneEnv(pane.tabId, pane.paneId, LOCAL_ENV_ID)
}
