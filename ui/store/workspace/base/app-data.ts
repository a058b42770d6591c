import type { AppDataChange } from '@shared/contract/workspace.ts'
import { toRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { followAppData, followDashboards } from '@/model/explorer/stored-explorer.ts'
import { changedAppData } from '@/model/workspace/stored-data.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'

/** Only what has changed is replaced, so that nothing else is worked out or drawn anew. */
export function applyAppDataChange(state: AppState, change: Partial<AppDataChange>): void {
  const changed = changedAppData(toRaw(state.data), change)
  Object.assign(state.data, changed)
  if (changed.projects) followAppData(state, toRaw(state.data))
  else if (changed.dashboards) followDashboards(state, toRaw(state.data))
}

/** Takes over what a command has changed, unless a newer backend has given its own records meanwhile. */
export async function changeAppData<Change extends Partial<AppDataChange>>(
  state: AppState,
  answer: Promise<Change>,
): Promise<Change> {
  const isCurrent = createStaleResultGuard(state)
  const change = await answer
  if (isCurrent()) applyAppDataChange(state, change)
  return change
}
