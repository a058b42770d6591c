import { LOCAL_ENV_ID } from '@shared/project-envs.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { findLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { createGitCommitBinding } from '@shared/workspace/pane-binding-factories.ts'
import { commitMessageOf } from '@/model/git/state.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import type { Velmora } from '../useVelmora.ts'

type Store = Pick<
  Velmora,
  | 'focusPane'
  | 'getActiveEnvId'
  | 'getPaneEnvLocation'
  | 'openGitCommitPaneInDedicatedTab'
  | 'openPane'
  | 'pinPaneEnv'
  | 'setActiveEnv'
  | 'state'
>

/** Somebody has put it there, or writes a message for what is changed there: it doesn't go elsewhere under them. */
function isHeld({ state }: Store, { path }: Project, tabId: string, paneId: string): boolean {
  const leaf = findLeaf(findTab(state, tabId)?.root ?? null, paneId)
  if (leaf?.binding?.kind !== 'gitCommit') return false
  return (!!leaf.pinnedEnvId && !leaf.isPinPassing) || !!commitMessageOf(state.git, leaf.binding, path)
}

/** What is said to be of the project shows its own folder, or the worktree that is meant, wherever the tab has it. */
export async function openProjectCommitPane(
  store: Store,
  project: Project,
  envId = LOCAL_ENV_ID,
): Promise<void> {
  const { id, name, path } = project
  const label = `Git · ${name}`
  const isThere = (tabId: string, paneId: string) => {
    const place = store.getPaneEnvLocation(tabId, paneId)
    return place?.projectId === id && place.envId === envId
  }
  // One that stands beside what the person looks at is nearer than a tab of its own.
  const shown = findTab(store.state, store.state.activeTabId)
  const beside = listLayoutPanes(shown?.root ?? null).find(
    leaf => leaf.binding?.kind === 'gitCommit' && isThere(shown!.id, leaf.id),
  )
  if (beside) return store.focusPane(shown!.id, beside.id)
  const pane = await store.openGitCommitPaneInDedicatedTab(id, path, label)
  if (!pane || isThere(pane.tabId, pane.paneId)) return
  if (!pane.created && isHeld(store, project, pane.tabId, pane.paneId)) {
    for (const { id: tabId, root } of store.state.tabs)
      for (const { binding, id: paneId } of listLayoutPanes(root))
        if (binding?.kind === 'gitCommit' && isThere(tabId, paneId)) return store.focusPane(tabId, paneId)
    const placement = { mode: 'newTab' } as const
    const other = await store.openPane({ binding: createGitCommitBinding(id, path, label), placement })
    if (other) store.setActiveEnv(other.tabId, id, envId)
    return
  }
  // A tab that shows nothing else goes there as a whole.
  if (findTab(store.state, pane.tabId)?.root?.kind === 'terminal')
    return store.setActiveEnv(pane.tabId, id, envId)
  const isTabThere = store.getActiveEnvId(pane.tabId, id) === envId
  store.pinPaneEnv(pane.tabId, pane.paneId, isTabThere ? null : envId, true)
}
