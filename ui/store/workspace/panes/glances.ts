import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findEnv, isLocalEnvId } from '@shared/project-envs.ts'
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { computed, type ComputedRef } from 'vue'
import { findAiPaneForThread } from '@/model/ai/threads/find-thread-pane.ts'
import { getBindingEnvId } from '@/model/workspace/panes/pane-environments.ts'
import { frontPaneOver } from '@/model/workspace/panes/pane-foreground.ts'
import type { Glance, PaneAddress } from '@/model/workspace/state.ts'
import { glanceTabId, topGlance } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId, layoutValue } from '@/model/workspace/tabs/tabs.ts'
import { createWorkspaceTab } from '../../app/state.ts'
import type { AiThreadTabs } from './ai-thread-tabs.ts'
import type { DetachedPanes } from './detached-panes.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface Glances {
  isGlanceOpen: ComputedRef<boolean>
  /**
   * Opens a pane for a quick look above the workspace. If such a pane already shows the thread, it is brought to the front
   * instead.
   */
  openGlance: (binding: PaneBinding, options?: { callerThreadId?: string }) => PaneAddress
  /**
   * Closes a glance, which is a pane for a quick look above the workspace. Without an id, closes the topmost one. Others above it
   * stay open.
   */
  dismissGlance: (tabId?: string) => void
  returnToGlance: (tabId: string) => void
  dismissAllGlances: () => void
  /**
   * Moves a glance, which is a pane for a quick look above the workspace, into a tab. If no tab can take it, returns null, and
   * the glance stays.
   */
  promoteGlance: (tabId?: string) => PaneAddress | null
}

type Needs = DetachedPanes & Pick<AiThreadTabs, 'preCreateFreshAiSession'>

const leafOf = ({ tab }: Pick<Glance, 'tab'>): LayoutLeaf | null =>
  tab.root?.kind === 'terminal' ? tab.root : null

export function createGlances(context: WorkspaceContext, operations: Needs): Glances {
  const { state, focusPane, requestPaneFocus } = context

  /** Returns the worktree that the pane's tab must use. Null for the project's own folder, which is the default. */
  function envOf(binding: PaneBinding): WorkspaceTab['activeEnvByProject'] {
    const project = context.getProjectForBinding(binding)
    const envs = project ? context.getProjectEnvs(project.id) : []
    const envId = getBindingEnvId(binding, envs)
    return project && !isLocalEnvId(envId) && findEnv(envs, envId) ? { [project.id]: envId } : null
  }
  function restoreFocus(): void {
    const top = topGlance(state)
    const tab = top?.tab ?? context.activeTab.value
    const paneId = tab && getPreferredPaneId(state, tab)
    if (!tab || !paneId) {
      state.focusedTransientTabId = null
      return
    }
    const front = frontPaneOver(state, { tabId: tab.id, paneId })
    focusPane(front.tabId, front.paneId)
    requestPaneFocus(front.paneId)
  }
  function close(from: number, count: number): void {
    const removed = state.glances.splice(from, count)
    for (const { tab } of removed.toReversed()) operations.releaseDetachedPane(tab.root!)
    if (removed.length) restoreFocus()
  }
  const indexOf = (tabId?: string) =>
    tabId ? state.glances.findIndex(({ tab }) => tab.id === tabId) : state.glances.length - 1

  return {
    isGlanceOpen: computed(() => state.glances.length > 0),
    openGlance(binding, { callerThreadId } = {}) {
      const threadId = binding.kind === 'ai' ? binding.threadId : null
      const glanceTabs = state.glances.map(({ tab }) => tab)
      const shown = threadId ? findAiPaneForThread(glanceTabs, threadId) : null
      if (shown) {
        state.glances.push(...state.glances.splice(indexOf(shown.tabId), 1))
        focusPane(shown.tabId, shown.paneId)
        return { tabId: shown.tabId, paneId: shown.paneId }
      }
      const leaf = createBoundLeaf(context.resolveBindingLabel(binding))
      if (binding.kind === 'ai' && !threadId && !callerThreadId)
        operations.preCreateFreshAiSession(leaf.id, binding)
      const tab: WorkspaceTab = {
        ...createWorkspaceTab(),
        id: glanceTabId(leaf.id),
        name: 'Glance',
        root: layoutValue(leaf),
        activeEnvByProject: envOf(binding),
      }
      state.glances.push({ tab, originTabId: state.activeTabId || null })
      focusPane(tab.id, leaf.id)
      return { tabId: tab.id, paneId: leaf.id }
    },
    dismissGlance(tabId) {
      const index = indexOf(tabId)
      if (index >= 0) close(index, 1)
    },
    returnToGlance(tabId) {
      const index = indexOf(tabId)
      if (index >= 0) close(index + 1, Infinity)
    },
    dismissAllGlances: () => close(0, Infinity),
    promoteGlance(tabId) {
      const index = indexOf(tabId)
      const glance = state.glances[index]
      const leaf = glance && leafOf(glance)
      if (!leaf) return null
      const { activeEnvByProject = null } = glance.tab
      state.glances.splice(index, 1)
      let address: PaneAddress | null = null
      try {
        address = operations.adoptDetachedPane(
          leaf,
          state.settings.glancePromoteTarget === 'currentWorkspace'
            ? { targetTabId: glance.originTabId ?? undefined }
            : { newWorkspace: { activeEnvByProject } },
        )
      } finally {
        // If no tab could take the pane, the glance is shown again.
        if (!address) state.glances.splice(index, 0, glance)
      }
      if (!address) return null
      if (state.glances.length) restoreFocus()
      return address
    },
  }
}
