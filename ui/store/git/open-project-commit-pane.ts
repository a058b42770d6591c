import { LOCAL_ENV_ID } from '@shared/project-envs.ts'
import type { Project, WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { createGitCommitBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import type { Velmora } from '../useVelmora.ts'
import { requestPaneReveal } from '../workspace/panes/pane-reveal.ts'

type Store = Pick<
  Velmora,
  'focusPane' | 'getPaneEnvLocation' | 'openPane' | 'pinPaneEnv' | 'setActiveEnv' | 'state'
>

async function openPaneIn(store: Store, project: Project, envId: string): Promise<PaneAddress | null> {
  const { id, name, path } = project
  const { activeTabId, tabs } = store.state
  const isThere = ({ tabId, paneId }: PaneAddress) => {
    const place = store.getPaneEnvLocation(tabId, paneId)
    return place?.projectId === id && place.envId === envId
  }
  const listCommitPanes = ({ id: tabId, root }: WorkspaceTab): PaneAddress[] =>
    listLayoutPanes(root).flatMap(leaf =>
      leaf.binding?.kind === 'gitCommit' ? [{ tabId, paneId: leaf.id }] : [],
    )
  // A commit pane in the current tab is preferred to one in another tab.
  const shown = findTab(store.state, activeTabId)
  const beside = shown && listCommitPanes(shown).find(isThere)
  if (beside) {
    store.focusPane(beside.tabId, beside.paneId)
    return beside
  }
  // A pane that shows another worktree isn't reused, because the next commit may be meant for that one.
  const findFree = (found: PaneAddress) =>
    isThere(found) ? found : (tabs.flatMap(listCommitPanes).find(isThere) ?? null)
  const pane = await store.openPane({
    binding: createGitCommitBinding(id, path, `Git · ${name}`),
    placement: { mode: 'dedicated' },
    reuse: { dedicated: true, git: true, findFree },
  })
  if (!pane || isThere(pane)) return pane
  // If the tab has only this pane, the whole tab switches to the worktree.
  if (findTab(store.state, pane.tabId)?.root?.kind === 'terminal') store.setActiveEnv(pane.tabId, id, envId)
  else store.pinPaneEnv(pane.tabId, pane.paneId, envId, { isKept: false })
  return pane
}

/** Opens the pane for committing in the project's own folder or in the given worktree. Which one the tab uses doesn't matter. */
export async function openProjectCommitPane(
  store: Store,
  project: Project,
  envId = LOCAL_ENV_ID,
): Promise<void> {
  const pane = await openPaneIn(store, project, envId)
  if (pane) requestPaneReveal(store.state, pane.paneId, 'commitMessage')
}
