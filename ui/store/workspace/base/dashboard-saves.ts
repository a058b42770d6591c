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
  /** Sets the tab's layout; false if it is unchanged. */
  changeLayout: (tab: WorkspaceTab, root: LayoutNode | null) => boolean
  /** Call after every change to a tab's layout: renames a workspace tab, and schedules the save of a dashboard. */
  markDashboardDirty: (tab: WorkspaceTab) => void
  /** Saves now, without the delay. Resolves to whether all of the given tabs are saved. */
  flushDirtyDashboards: (tabs: readonly WorkspaceTab[]) => Promise<boolean>
  /**
   * `describe` runs when the earlier writes are done, so that it sees their results. `take` runs before the next write begins.
   */
  upsertDashboard: (
    describe: () => DashboardSavePayload,
    take?: (saved: SavedDashboard) => void,
  ) => Promise<SavedDashboard | null>
  deleteSavedDashboard: (describe: () => string) => Promise<boolean>
  replaceSavedDashboards: (describe: () => SavedDashboard[]) => Promise<boolean>
}

/** Sends writes of dashboards one after another, so that no save overtakes a rename or a deletion. */
export function createDashboardSaves(state: AppState): DashboardSaves {
  let queue: Promise<unknown> = Promise.resolve()
  let timer: ReturnType<typeof setTimeout> | undefined
  onAppStateReset(state, () => clearTimeout(timer), { detached: true })

  /** Resolves to the backend's reply, or to null if the request failed or the state was reset. */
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
        // With null, the backend would keep the environments that were saved before.
        activeEnvByProject: { ...activeEnvByProject },
        root,
      }
    })
    // Changes made during the save keep the tab dirty: the next save writes them.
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
