/*
 * Handles the commands that save, delete and replace dashboards. Each gives `change` a function
 * from the stored list to the new one, which runs in a transaction, so no other write comes
 * between reading and storing.
 */
import { randomUUID } from 'node:crypto'
import type { SavedDashboard } from '@shared/contract/workspace.ts'
import { mergeFields, mergeLists } from '@shared/merge-edited-records.ts'
import type { Backend, Handlers } from '../service.ts'
import { changeAppData, putPart, readPart } from './app-data.ts'

export function createDashboardHandlers(backend: Backend): Handlers {
  function change(edit: (dashboards: SavedDashboard[]) => SavedDashboard[]) {
    const { database } = backend
    return changeAppData(database, () =>
      putPart(database.documents, 'dashboards', edit(readPart(database.documents, 'dashboards'))),
    )
  }
  return {
    upsert_dashboard({ dashboardId, icon, activeEnvByProject, base, ...fields }) {
      const id = dashboardId ?? randomUUID()
      const changed = change(dashboards => {
        const index = dashboards.findIndex(known => known.id === id)
        const known = dashboards[index]
        const saved: SavedDashboard = {
          ...known,
          ...fields,
          id,
          icon: icon ?? known?.icon ?? '',
          // When a dashboard is only renamed, the page sends null here. The chosen environments must stay then.
          activeEnvByProject: activeEnvByProject ?? known?.activeEnvByProject ?? null,
        }
        if (!known) return [...dashboards, saved]
        // With `base`, the page's version and the stored one are merged field by field. Without
        // it, the page's fields win, and fields it didn't send stay as stored.
        return dashboards.with(index, base ? mergeFields(base, saved, known) : saved)
      })
      // The dashboard is read from storage, because `changed` lists only records that differ and
      // is empty after saving the same content again.
      return {
        change: changed,
        dashboard: readPart(backend.database.documents, 'dashboards').find(saved => saved.id === id)!,
      }
    },
    delete_dashboard: ({ dashboardId }) =>
      change(dashboards => dashboards.filter(({ id }) => id !== dashboardId)),
    save_dashboards: ({ dashboards, base }) =>
      change(stored => (base ? mergeLists(base, dashboards, stored, mergeFields) : dashboards)),
  }
}
