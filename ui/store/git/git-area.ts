import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { Velmora } from '../store-slices.ts'
import { createGitDiffReads, type GitDiffReads } from './diffs.ts'
import { createGitHistoryReads, type GitHistoryReads } from './file-history.ts'
import { createGitStoreContext } from './git-store-context.ts'
import { createGitStart, createRepositoryReads, type RepositoryReads } from './repository-reads.ts'
import { createWorktreeEnvsSlice, type WorktreeEnvsSlice } from './worktree-envs.ts'
import { handleGitWorktreeChanged, rewatchGitWorktrees } from './worktree-watch.ts'

/** Repositories, their worktrees and their changes. */
export interface GitOperations extends WorktreeEnvsSlice, RepositoryReads, GitDiffReads, GitHistoryReads {}

export function createGitArea(
  state: AppState,
  store: Pick<Velmora, 'getProjectById' | 'getProjectEnvs' | 'leaveRemovedEnvs'>,
): StoreArea<GitOperations> {
  const { publishLinkedWorktrees, ...worktrees } = createWorktreeEnvsSlice(state, store)
  const context = createGitStoreContext(state, store)
  const reads = createRepositoryReads(context, publishLinkedWorktrees)
  return {
    operations: {
      ...worktrees,
      ...reads,
      ...createGitDiffReads(context),
      ...createGitHistoryReads(context),
    },
    events: { 'git:worktree-changed': handleGitWorktreeChanged },
    loads: {
      declare: [() => rewatchGitWorktrees({ refresh: false })],
      load: [worktrees.loadUsedEnvs],
      refresh: [createGitStart(reads, context)],
    },
    followProject({ kind, projectId }) {
      if (kind === 'removed') return reads.forgetGitProject(projectId)
      if (kind === 'relocated') return reads.refreshGitStatusAfterMutation(projectId, { withWorktree: true })
      return reads.refreshGitProject(projectId, { force: true, withWorktree: kind === 'scanned' })
    },
  }
}
