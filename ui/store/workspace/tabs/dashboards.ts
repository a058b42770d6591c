import type { SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import { normalizeActiveEnvMap } from '@shared/project-envs.ts'
import { resolveVisiblePaneId } from '@shared/workspace/layout-tree.ts'
import { mergeDashboardAiBindings } from '@/model/workspace/panes/ai-binding-merge.ts'
import { dashboardIcon } from '@/model/workspace/tabs/dashboard-icons.ts'
import { pushClosedWorkspaces, toClosedWorkspace } from '@/model/workspace/tabs/closed-workspaces.ts'
import { findTab, getTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { layoutValue } from '@/model/workspace/tabs/tabs.ts'
import { askConfirmation } from '../../app/confirmation.ts'
import { withShellLabels } from '../base/layout-changes.ts'
import { cancelRenameDashboard, cancelSaveDashboard } from '../base/layout-dialogs.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import { showUndoToastFor } from '../base/layout-undo-toast.ts'

interface DashboardMeta {
  name: string
  icon?: string
  attachedProjectId?: string | null
}

export interface Dashboards {
  /** Opens a saved dashboard in a tab. `spaceProjectId` is the project to which the tab belonged before it was closed. */
  openDashboard: (dashboardId: string, spaceProjectId?: string | null) => { tabId: string } | null
  /** Saves the active tab. A dashboard is saved immediately; for other tabs, a dialog asks for a name. */
  promptSaveDashboard: () => void
  confirmSaveDashboard: () => Promise<void>
  /**
   * Saves the active tab as a dashboard. With `asNew`, a tab that shows a dashboard becomes another one. Resolves with false if
   * that fails, or if the name or the tab is empty.
   */
  saveDashboard: (
    name: string,
    icon?: string,
    attachedProjectId?: string | null,
    asNew?: boolean,
  ) => Promise<boolean>
  cancelSaveDashboard: () => void
  saveWorkspaceAsDashboard: (tab: WorkspaceTab, meta: DashboardMeta) => Promise<boolean>
  promptRenameDashboard: (tabId: string) => void
  confirmRenameDashboard: () => Promise<void>
  cancelRenameDashboard: () => void
  renameDashboard: (tabId: string, name: string) => Promise<void>
  promptDeleteDashboard: (tabId?: string) => Promise<void>
  promptDeleteSavedDashboard: (dashboardId: string) => Promise<void>
  syncDashboardTabs: () => void
}

export function createDashboards(context: WorkspaceContext): Dashboards {
  const { state, commitHistoryMutation, upsertDashboard } = context
  const findSaved = (id: string | null | undefined) => state.data.dashboards.find(saved => saved.id === id)
  const findOpenTab = (id: string) => state.tabs.find(({ dashboardId }) => dashboardId === id)
  /**
   * Records the dashboards as they are right before a queued save. Undo then restores that state, and doesn't remove what earlier
   * saves have added.
   */
  function noteBefore<T>(describe: () => T): { describe: () => T; find: () => SavedDashboard[] } {
    let before = state.data.dashboards
    return { describe: () => ((before = state.data.dashboards), describe()), find: () => before }
  }

  const shownLayout = ({ root }: SavedDashboard) =>
    layoutValue(withShellLabels(root, state.explorer.shellLabels))

  async function saveWorkspaceAsDashboard(tab: WorkspaceTab, meta: DashboardMeta): Promise<boolean> {
    const { id, root, dashboardId = null, activeEnvByProject } = tab
    if (!root) return false
    const before = noteBefore(() => ({
      dashboardId,
      name: meta.name,
      icon: dashboardIcon(meta.icon),
      attachedProjectId: meta.attachedProjectId ?? null,
      activeEnvByProject: { ...activeEnvByProject },
      root,
    }))
    const saved = await upsertDashboard(before.describe)
    if (!saved) return false
    commitHistoryMutation(() => {
      const open = findTab(state, id)
      if (!open) return
      const isCurrent = open.root === root && open.activeEnvByProject === activeEnvByProject
      Object.assign(open, {
        kind: 'dashboard',
        name: saved.name,
        icon: saved.icon,
        dashboardId: saved.id,
        templateEdit: null,
        dirty: !isCurrent,
        readOnly: isCurrent,
      })
      if (!isCurrent) context.markDashboardDirty(open)
    }, before.find())
    return true
  }
  async function updateDashboardMeta(
    dashboardId: string,
    { name, icon, attachedProjectId }: DashboardMeta,
  ): Promise<boolean> {
    const known = findSaved(dashboardId)
    if (!known) return false
    const before = noteBefore(() => ({
      dashboardId,
      name,
      icon: dashboardIcon(icon),
      attachedProjectId: attachedProjectId ?? null,
      activeEnvByProject: null,
      root: (findSaved(dashboardId) ?? known).root,
    }))
    const saved = await upsertDashboard(before.describe, ({ icon, name }) =>
      commitHistoryMutation(() => {
        for (const tab of state.tabs) if (tab.dashboardId === dashboardId) Object.assign(tab, { name, icon })
      }, before.find()),
    )
    return saved !== null
  }

  async function saveDashboard(
    text: string,
    icon?: string,
    attachedProjectId: string | null = null,
    asNew = false,
  ): Promise<boolean> {
    const name = text.trim()
    const tab = context.activeTab.value
    if (!name || !tab?.root) return false
    const source = asNew ? { ...tab, dashboardId: undefined } : tab
    return await saveWorkspaceAsDashboard(source, { name, icon, attachedProjectId })
  }
  const openDashboard: Dashboards['openDashboard'] = (dashboardId, spaceProjectId = null) => {
    const saved = findSaved(dashboardId)
    const tabId = findOpenTab(dashboardId)?.id ?? (saved && `dashboard-tab-${dashboardId}`)
    if (!tabId) return null
    commitHistoryMutation(() => {
      if (!findTab(state, tabId)) {
        const tab: WorkspaceTab = {
          id: tabId,
          kind: 'dashboard',
          name: saved!.name,
          icon: saved!.icon,
          root: shownLayout(saved!),
          dashboardId,
          dirty: false,
          readOnly: true,
          activeEnvByProject: normalizeActiveEnvMap(saved!.activeEnvByProject),
          spaceProjectId,
        }
        if (!saved!.attachedProjectId) context.pinNewTabToActiveSpace(tab)
        state.tabs.push(tab)
      }
      context.activateTab(tabId)
    })
    return { tabId }
  }
  async function deleteDashboard(dashboardId: string, name: string): Promise<void> {
    const saved = findSaved(dashboardId)
    const before = noteBefore(() => dashboardId)
    if (!(await context.deleteSavedDashboard(before.describe))) return
    const removed = context.snapshotPaneBindings()
    const step = commitHistoryMutation(() => {
      const index = state.tabs.findIndex(tab => tab.dashboardId === dashboardId)
      const tab = state.tabs[index]
      if (!tab) return
      // The dashboard's tab is closed, but its panes may be in use. The tab can be reopened as a normal one.
      const closed = tab.root ? [toClosedWorkspace({ ...tab, dashboardId: undefined }, tab.name)] : []
      state.recentlyClosedWorkspaces = pushClosedWorkspaces(state.recentlyClosedWorkspaces, closed)
      state.tabs.splice(index, 1)
      delete state.focusedPaneByTab[tab.id]
      context.syncActiveTabAfterRemoval(tab.id, index)
    }, before.find())
    showUndoToastFor(context, {
      title: 'Dashboard deleted',
      description: [name ? `"${name}" was deleted.` : 'The dashboard was deleted.'],
      step,
      gone: removed(),
      async putBack() {
        if (!saved || findSaved(dashboardId)) return
        const before = noteBefore(() => [...state.data.dashboards, saved])
        if (await context.replaceSavedDashboards(before.describe))
          commitHistoryMutation(() => openDashboard(dashboardId), before.find())
      },
    })
  }
  async function promptDeleteSavedDashboard(dashboardId: string): Promise<void> {
    const known = findOpenTab(dashboardId) ?? findSaved(dashboardId)
    if (!known) return
    const confirmed = await askConfirmation({
      title: 'Delete dashboard',
      description: known.name ? `Delete ${known.name}?` : 'Delete this dashboard?',
      confirmLabel: 'Delete',
      confirmColor: 'error',
    })
    if (confirmed === true) await deleteDashboard(dashboardId, known.name)
  }

  return {
    saveWorkspaceAsDashboard,
    cancelSaveDashboard: () => cancelSaveDashboard(state),
    cancelRenameDashboard: () => cancelRenameDashboard(state),
    promptDeleteSavedDashboard,
    openDashboard,
    promptSaveDashboard() {
      const tab = context.activeTab.value
      if (!tab?.root) return
      if (tab.dashboardId) {
        const { name, icon, dashboardId } = tab
        const attachedProjectId = findSaved(dashboardId)?.attachedProjectId
        return void saveWorkspaceAsDashboard(tab, { name, icon, attachedProjectId })
      }
      cancelSaveDashboard(state)
      const template = state.data.templates.find(({ id }) => id === tab.templateEdit?.templateId)
      state.saveDashboardName = `${template?.name ?? context.getTabLabel(tab.id)} Dashboard`
      state.saveDashboardOpen = true
    },
    saveDashboard,
    async confirmSaveDashboard() {
      const { saveDashboardIcon: icon, saveDashboardAttachedProjectId: attachedProjectId } = state
      if (await saveDashboard(state.saveDashboardName, icon, attachedProjectId))
        state.saveDashboardOpen = false
    },
    promptRenameDashboard(tabId) {
      const { dashboardId, name, icon } = getTab(state, tabId)
      if (!dashboardId) return
      state.renameDashboardId = dashboardId
      state.renameDashboardName = name
      state.renameDashboardIcon = dashboardIcon(icon)
      state.renameDashboardAttachedProjectId = findSaved(dashboardId)?.attachedProjectId ?? null
      state.renameDashboardOpen = true
    },
    async confirmRenameDashboard() {
      const id = state.renameDashboardId
      const name = state.renameDashboardName.trim()
      if (!id || !name) return
      const { renameDashboardIcon: icon, renameDashboardAttachedProjectId: attachedProjectId } = state
      if (await updateDashboardMeta(id, { name, icon, attachedProjectId })) cancelRenameDashboard(state)
    },
    async renameDashboard(tabId, text) {
      const name = text.trim()
      const { dashboardId, icon } = getTab(state, tabId)
      if (!name || !dashboardId) return
      const attachedProjectId = findSaved(dashboardId)?.attachedProjectId
      await updateDashboardMeta(dashboardId, { name, icon, attachedProjectId })
    },
    async promptDeleteDashboard(tabId = state.activeTabId) {
      const id = findTab(state, tabId)?.dashboardId
      if (id) await promptDeleteSavedDashboard(id)
    },
    syncDashboardTabs() {
      const removed = context.snapshotPaneBindings()
      for (const tab of state.tabs) {
        const saved = findSaved(tab.dashboardId)
        if (!saved) continue
        Object.assign(tab, { name: saved.name, icon: saved.icon })
        if (tab.dirty) {
          // The tab has a change that wasn't saved before the page was closed. It is saved now.
          context.markDashboardDirty(tab)
          continue
        }
        const layout = shownLayout(saved)
        const current = mergeDashboardAiBindings(layout, tab.root)
        tab.root = layoutValue(current)
        if (saved.activeEnvByProject !== undefined)
          tab.activeEnvByProject = normalizeActiveEnvMap(saved.activeEnvByProject)
        state.focusedPaneByTab[tab.id] = resolveVisiblePaneId(tab.root, state.focusedPaneByTab[tab.id])
        if (current !== layout) context.markDashboardDirty(tab)
      }
      context.validateFullscreenPane()
      context.queuePaneDetach(removed())
    },
  }
}
