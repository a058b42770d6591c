import type { AppDataChange, SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { layoutValue, workspaceTabTitle } from '@/model/workspace/tabs/tabs.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../../app/app-log.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'
import { onAppStateReset } from '../../app/state-reset.ts'
import { applyAppDataChange } from './app-data.ts'

const SAVE_DELAY_MS = 500

type DashboardSavePayload = Omit<SavedDashboard, 'id'> & { dashboardId: string | null }

export interface DashboardSaves {
  /** Changes the tab's layout. Returns false if the layout is the same as before. */
  changeLayout: (tab: WorkspaceTab, root: LayoutNode | null) => boolean
  /** Call after every change to a tab's layout. A workspace tab gets a new name; a dashboard is saved after a delay. */
  markDashboardDirty: (tab: WorkspaceTab) => void
  /** Saves the dashboards in these tabs immediately. Resolves to whether all of them are saved. */
  flushDirtyDashboards: (tabs: readonly WorkspaceTab[]) => Promise<boolean>
  /**
   * Creates or changes a dashboard. `describe` is called when all earlier saves are done, so that it sees their results. `take`
   * is called before the next save begins.
   */
  upsertDashboard: (
    describe: () => DashboardSavePayload,
    take?: (saved: SavedDashboard) => void,
  ) => Promise<SavedDashboard | null>
  deleteSavedDashboard: (describe: () => string) => Promise<boolean>
  replaceSavedDashboards: (describe: () => SavedDashboard[]) => Promise<boolean>
}

/**
 * Saves, renames and deletes dashboards. The requests are sent one after another, so that a save can't undo a later rename or
 * deletion.
 */
export function createDashboardSaves(state: AppState): DashboardSaves {
  let queue: Promise<unknown> = Promise.resolve()
  let timer: ReturnType<typeof setTimeout> | undefined
  onAppStateReset(state, () => clearTimeout(timer), { detached: true })

  /** Sends a request after all earlier ones. Resolves to the reply, or to null if the request failed or the state was reset. */
  function write<T>(
    request: () => Promise<T>,
    changeOf: (reply: T) => AppDataChange,
    take?: (reply: T) => void,
  ): Promise<T | null> {
    const isCurrent = createStaleResultGuard(state)
    const run = async () => {
      if (!isCurrent()) return null
      try {
        const reply = await request()
        if (!isCurrent()) return null
        applyAppDataChange(state, changeOf(reply))
        take?.(reply)
        return reply
      } catch (error) {
        if (isCurrent()) recordError(state, 'workspace', error)
        return null
      }
    }
    const result = queue.then(run)
    queue = result
    return result
  }
  async function upsertDashboard(
    describe: () => DashboardSavePayload,
    take?: (saved: SavedDashboard) => void,
  ): Promise<SavedDashboard | null> {
    const find = ({ dashboard }: { dashboard: SavedDashboard }) =>
      state.data.dashboards.find(({ id }) => id === dashboard.id) ?? dashboard
    const reply = await write(
      () => {
        const dashboard = describe()
        const activeEnvByProject = dashboard.activeEnvByProject ?? null
        const base = state.data.dashboards.find(({ id }) => id === dashboard.dashboardId)
        return invokeBackend('upsert_dashboard', { ...dashboard, activeEnvByProject, base })
      },
      ({ change }) => change,
      saved => take?.(find(saved)),
    )
    return reply && find(reply)
  }

  async function saveTab(tab: WorkspaceTab): Promise<void> {
    let sent = tab
    const saved = await upsertDashboard(() => {
      sent = { ...tab }
      const { root, dashboardId = null, name, icon = '', activeEnvByProject } = tab
      const known = state.data.dashboards.find(({ id }) => id === dashboardId)
      return {
        dashboardId,
        name,
        icon,
        attachedProjectId: known?.attachedProjectId ?? null,
        // An empty object, not null: with null, the backend would keep the worktrees that were saved before.
        activeEnvByProject: { ...activeEnvByProject },
        root,
      }
    })
    // If the tab was changed during the save, it remains unsaved, and the next save contains the changes.
    const isCurrent = tab.root === sent.root && tab.activeEnvByProject === sent.activeEnvByProject
    if (saved && tab.dashboardId === saved.id && isCurrent)
      Object.assign(tab, { name: saved.name, icon: saved.icon, dirty: false, readOnly: true })
  }
  const saveDirtyDashboards = () => Promise.all(state.tabs.filter(({ dirty }) => dirty).map(saveTab))

  function markDashboardDirty(tab: WorkspaceTab): void {
    if (isTransientTabId(tab.id)) return
    if (tab.kind === 'workspace') {
      tab.name = workspaceTabTitle(state, tab)
      return
    }
    Object.assign(tab, { readOnly: false, dirty: true })
    clearTimeout(timer)
    timer = setTimeout(() => void saveDirtyDashboards(), SAVE_DELAY_MS)
  }

  return {
    markDashboardDirty,
    upsertDashboard,
    changeLayout(tab, root) {
      const next = layoutValue(root)
      if (tab.root === next) return false
      tab.root = next
      markDashboardDirty(tab)
      return true
    },
    async flushDirtyDashboards(tabs) {
      if (tabs.some(({ dirty }) => dirty)) await saveDirtyDashboards()
      return tabs.every(({ dirty }) => !dirty)
    },
    deleteSavedDashboard: async describe =>
      (await write(
        () => invokeBackend('delete_dashboard', { dashboardId: describe() }),
        change => change,
      )) !== null,
    replaceSavedDashboards: async describe =>
      (await write(
        () => invokeBackend('save_dashboards', { dashboards: describe(), base: state.data.dashboards }),
        change => change,
      )) !== null,
  }
}
