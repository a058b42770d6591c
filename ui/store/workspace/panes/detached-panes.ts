/*
 * Gives a pane that lives outside the ordinary tabs a place in one, or queues its runtime entries
 * for detaching when it goes away. Adoption first settles whether a tab can take the leaf, then
 * makes its state changes inside one `commitHistoryMutation` and focuses the pane last. A null
 * result comes before the first change, so the caller still owns the leaf and can put it back.
 */
import { insertIntoLayout } from '@shared/workspace/layout-edits.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import { listPaneRuntimeEntries } from '@/model/workspace/panes/pane-runtime-entries.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { findTab, isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId, layoutValue, workspaceTabTitle } from '@/model/workspace/tabs/tabs.ts'
import { createWorkspaceTab } from '../../app/state.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface DetachedPanes {
  releaseDetachedPane: (root: LayoutNode) => void
  /** Moves a pane that is shown above others into a tab. The tab may be new, or have other panes. */
  adoptDetachedPane: (
    leaf: LayoutLeaf,
    to: { newWorkspace: { activeEnvByProject: Record<string, string> | null } } | { targetTabId?: string },
  ) => PaneAddress | null
}

export function createDetachedPanes(context: WorkspaceContext): DetachedPanes {
  const { state, focusPane } = context

  function adoptInNewTab(leaf: LayoutLeaf, activeEnvByProject: Record<string, string> | null): string {
    const tab = { ...createWorkspaceTab(), root: layoutValue(leaf), activeEnvByProject }
    // The title is worked out from the tab itself, so its root must already be set.
    tab.name = workspaceTabTitle(state, tab)
    context.pinNewTabToActiveSpace(tab)
    state.tabs.push(tab)
    return tab.id
  }
  return {
    releaseDetachedPane: root => context.queuePaneDetach(listPaneRuntimeEntries(root)),
    adoptDetachedPane(leaf, to) {
      // A target id that is missing or matches no tab falls back to the active tab.
      const target =
        'newWorkspace' in to
          ? null
          : (to.targetTabId && findTab(state, to.targetTabId)) || context.activeTab.value
      if (!('newWorkspace' in to) && (!target || isTransientTabId(target.id))) return null
      // Filled in by the callback, which must have run before the address is returned.
      let tabId = ''
      context.commitHistoryMutation(() => {
        if ('newWorkspace' in to) tabId = adoptInNewTab(leaf, to.newWorkspace.activeEnvByProject)
        else {
          const tab = target!
          tabId = tab.id
          context.exitFullscreenBeforeTabMutation(tabId)
          context.changeLayout(
            tab,
            insertIntoLayout(tab.root, getPreferredPaneId(state, tab), 'center', leaf),
          )
        }
        // Focus comes after the leaf is in the tab, for both branches.
        focusPane(tabId, leaf.id)
      })
      return { tabId, paneId: leaf.id }
    },
  }
}
