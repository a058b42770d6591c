import type { AppData } from '@shared/contract/workspace.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { followAppData } from '@/model/explorer/stored-explorer.ts'
import { normalizeAppData } from '@/model/workspace/stored-data.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'

export function applyAppData(state: AppState, data: AppData): void {
  state.data = normalizeAppData(data)
  followAppData(state, state.data)
}

/** Takes over the records that a command answers with, unless a newer backend has given its own meanwhile. */
export async function changeAppData(state: AppState, answer: Promise<AppData>): Promise<AppData> {
  const isCurrent = createStaleResultGuard(state)
  const data = await answer
  if (isCurrent()) applyAppData(state, data)
  return data
}
