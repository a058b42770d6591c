import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { Velmora } from '../store-slices.ts'
import { createWorktreeEnvsSlice, type WorktreeEnvsSlice } from './worktree-envs.ts'

/** Repositories, their worktrees and their changes. */
export interface GitOperations extends WorktreeEnvsSlice {}

export function createGitArea(
  state: AppState,
  store: Pick<Velmora, 'getProjectById' | 'getProjectEnvs' | 'leaveRemovedEnvs'>,
): StoreArea<GitOperations> {
  const worktrees = createWorktreeEnvsSlice(state, store)
  return { operations: worktrees, loads: { load: [worktrees.loadUsedEnvs] } }
}
