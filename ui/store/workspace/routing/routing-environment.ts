import { listLayoutPanes, listVisibleLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { RoutingEnvironment } from '@/model/workspace/panes/open-intents.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { ProjectEnvs } from '../base/project-envs.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'

export function createRoutingEnvironment({
  state,
  getPaneEnvLocation,
}: { state: AppState } & Pick<ProjectEnvs, 'getPaneEnvLocation'>): RoutingEnvironment {
  const { activeTabId } = state
  return {
    activeTabId: activeTabId || null,
    focusedPaneId: state.focusedPaneByTab[activeTabId] ?? null,
    envOf: getPaneEnvLocation,
    layoutPanes: () =>
      state.tabs.flatMap(({ id: tabId, root }) => listLayoutPanes(root).map(node => ({ tabId, node }))),
    isPaneVisible(tabId, paneId) {
      const tab = findWorkspaceTab(state, tabId)
      if (!tab) return true
      return tabId === activeTabId && listVisibleLayoutPanes(tab.root).some(({ id }) => id === paneId)
    },
  }
}
