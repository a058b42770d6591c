import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { hasRemoteControlPermission } from '../mobile/remote-permissions.ts'
import type { RepositoryReads } from './repository-reads.ts'

/** Whether this page can create a repository for the project, because its folder isn't in one yet. */
export function canInitGitRepository(
  { git, settings }: Pick<AppState, 'git' | 'settings'>,
  projectId: string,
): boolean {
  return (
    git.repoSnapshots[projectId] === null &&
    !git.loadingProjectIds.has(projectId) &&
    hasRemoteControlPermission(settings, 'allowGitMutations') &&
    hasRemoteControlPermission(settings, 'allowProjectManagement')
  )
}

export interface GitInit {
  /** Creates a repository in the project's folder. Rejects on failure. */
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

/** Returns repository settings that make git start programs, unless the person trusts these programs already. */
export const readUntrustedPrograms = (cwd: string): Promise<string[]> =>
  invokeBackend('list_untrusted_git_programs', { cwd })
/** Allows git to start these programs. Pass exactly those that the person has seen. */
export async function trustGitPrograms(cwd: string, programs: readonly string[]): Promise<void> {
  await invokeBackend('trust_git_programs', { cwd, programs: [...programs] })
}
