import type { AppDataChange } from '@shared/contract/workspace.ts'
import type { FolderMoves } from '@shared/moved-folders.ts'
import { toRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { followAppData, followDashboards } from '@/model/explorer/stored-explorer.ts'
import { changedAppData } from '@/model/workspace/stored-data.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'

/**
 * Updates projects and other stored records. Unchanged records keep their object, so that components that only read those aren't
 * rendered again.
 */
export function applyAppDataChange(state: AppState, change: Partial<AppDataChange>): void {
  const changed = changedAppData(toRaw(state.data), change)
  Object.assign(state.data, changed)
  if (changed.projects) followAppData(state, toRaw(state.data))
  else if (changed.dashboards) followDashboards(state, toRaw(state.data))
}

/** Replaces the paths of moved folders in the page's own state. That code is rarely needed, so it is loaded here. */
export async function followMoves(state: AppState, moves: FolderMoves): Promise<void> {
  const moved = await import('@/model/app/moved-folders.ts')
  moved.followMoves(state, moves)
}

/**
 * Waits for a command and applies the records that it returned. They are ignored if the page has meanwhile connected to another
 * backend.
 */
export async function changeAppData<Change extends Partial<AppDataChange>>(
  state: AppState,
  answer: Promise<Change>,
): Promise<Change> {
  const isCurrent = createStaleResultGuard(state)
  const change = await answer
  if (change.moves && isCurrent()) await followMoves(state, change.moves)
  if (isCurrent()) applyAppDataChange(state, change)
  return change
}
