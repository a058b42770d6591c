import { randomUUID } from 'node:crypto'
import type { SavedDashboard } from '@shared/contract/workspace.ts'
import type { Backend, Handlers } from '../service.ts'
import { putPart, readAppData, readPart } from './app-data.ts'

/** The layouts that the person saved under a name. */
export function createDashboardHandlers(backend: Backend): Handlers {
  function change(edit: (dashboards: SavedDashboard[]) => SavedDashboard[]) {
    const { database } = backend
    return database.transaction(() => {
      putPart(database.documents, 'dashboards', edit(readPart(database.documents, 'dashboards')))
      return readAppData(database.documents)
    })
  }
  return {
    upsert_dashboard({ dashboardId, icon, activeEnvByProject, ...fields }) {
      const id = dashboardId ?? randomUUID()
      const data = change(dashboards => {
        const index = dashboards.findIndex(known => known.id === id)
        const known = dashboards[index]
        const saved: SavedDashboard = {
          ...known,
          ...fields,
          id,
          icon: icon ?? known?.icon ?? '',
          // Renaming sends null, which must not forget the environments.
          activeEnvByProject: activeEnvByProject ?? known?.activeEnvByProject ?? null,
        }
        return known ? dashboards.with(index, saved) : [...dashboards, saved]
      })
      return { data, dashboard: data.dashboards.find(saved => saved.id === id)! }
    },
    delete_dashboard: ({ dashboardId }) =>
      change(dashboards => dashboards.filter(({ id }) => id !== dashboardId)),
    save_dashboards: ({ dashboards }) => change(() => dashboards),
  }
}
