import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { RepositoryReads } from './repository-reads.ts'

/** Whether the project's folder is known to be no repository yet. */
export function canInitGitRepository({ git }: Pick<AppState, 'git'>, projectId: string): boolean {
  return git.repoSnapshots[projectId] === null && !git.loadingProjectIds.has(projectId)
}

export interface GitInit {
  /** A failure goes to the caller. */
  initGitRepository: (projectId: string) => Promise<void>
}
export function createGitInit(reads: Pick<RepositoryReads, 'refreshGitStatusAfterMutation'>): GitInit {
  return {
    async initGitRepository(projectId) {
      await invokeBackend('init_git_repository', { projectId })
      await reads.refreshGitStatusAfterMutation(projectId, { withWorktree: true })
    },
  }
}
