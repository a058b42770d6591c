/*
 * Finds an open AI pane that belongs to the same project as a requested binding and shows the
 * thread there, so that no new pane is needed. The search goes through the tabs, starting with the
 * active one, and picks the best pane within a tab. The result is the address of the pane used, or
 * null, which leaves the caller to open a pane in another way.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { getBindingEnvId } from '@/model/workspace/pane-environments.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs.ts'
import type { AiThreadTabs } from './ai-thread-tabs.ts'
import type { OpenPaneRequest } from './open-pane.ts'
import type { WorkspaceContext } from './workspace-context.ts'

/** Lets a pane that shows a project's threads take one more, if the person wants that; null when there is none. */
export type ReuseAiPane = (binding: AiBinding, request: OpenPaneRequest) => PaneAddress | null

export function createAiPaneReuse(
  context: WorkspaceContext,
  threads: Pick<AiThreadTabs, 'addAiThreadTab' | 'reuseAiPaneForThread'>,
): ReuseAiPane {
  const { state } = context

  // The first path decides which project's panes qualify, the second which of them is preferred.
  // If no project is known for the path, only panes with exactly that folder qualify.
  function findReusableAiPane(projectCwd: string, preferCwd: string): PaneAddress | null {
    const project = context.getProjectForCwd(projectCwd)
    const envs = project ? context.getProjectEnvs(project.id) : []
    const envOf = (cwd: string) => getBindingEnvId({ kind: 'ai', cwd } as AiBinding, envs)
    function pick(tab: WorkspaceTab): PaneAddress | null {
      const own = listLayoutPanes(tab.root).flatMap(({ id, binding }) => {
        if (binding?.kind !== 'ai') return []
        const isOwn = project
          ? context.getProjectForBinding(binding)?.id === project.id
          : binding.cwd === projectCwd
        return isOwn ? { id, binding } : []
      })
      const focused = getPreferredPaneId(state, tab)
      // The focused pane wins, then one in the preferred worktree, then the first in the layout.
      // For example, with pane A in the main folder, pane B in the requested worktree and the
      // focus on a terminal, B is chosen; with the focus on A, it is A.
      const best =
        own.find(({ id }) => id === focused) ??
        own.find(({ binding }) => envOf(binding.cwd) === envOf(preferCwd)) ??
        own[0]
      return best ? { tabId: tab.id, paneId: best.id } : null
    }
    const active = context.activeTab.value
    // The active tab comes first and is left out of the rest, so it isn't searched twice. The
    // first tab with a match ends the search, even if a later tab has a pane in the preferred
    // worktree.
    for (const tab of active ? [active, ...state.tabs.filter(({ id }) => id !== active.id)] : state.tabs) {
      const found = pick(tab)
      if (found) return found
    }
    return null
  }

  return (binding, { adoptProjectDraft, aiProjectCwd, callerThreadId }) => {
    if (state.settings.aiReuseProjectPane === 'never') return null
    const { cwd, label, projectRootPath, provider } = binding
    // For a binding with cwd /app-wt and project root /app, the search covers the project of /app
    // but prefers a pane in the worktree of /app-wt. An explicit aiProjectCwd replaces the root.
    const found = findReusableAiPane(aiProjectCwd ?? projectRootPath ?? cwd, cwd)
    if (!found) return null
    const { tabId, paneId } = found
    // Happens only after a pane was found, so a null result leaves the active tab unchanged. With
    // a caller's thread, the pane is then given that thread along with its provider and folder;
    // otherwise it gets an additional thread tab and the focus.
    context.activateTab(tabId)
    if (callerThreadId)
      threads.reuseAiPaneForThread(tabId, paneId, provider, cwd, label, {
        threadId: callerThreadId,
        followsDefaultProvider: false,
        projectRootPath,
      })
    else {
      threads.addAiThreadTab(tabId, paneId, { adoptProjectDraft })
      context.focusPane(tabId, paneId)
    }
    return found
  }
}
