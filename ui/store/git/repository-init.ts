import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { hasRemoteControlPermission } from '../mobile/remote-permissions.ts'
import type { RepositoryReads } from './repository-reads.ts'

/** Whether the project's folder is known to be no repository yet, and may become one from here. */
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

/** The settings of a repository by which Git would start programs that the person doesn't trust yet. */
export const readUntrustedPrograms = (cwd: string): Promise<string[]> =>
  invokeBackend('list_untrusted_git_programs', { cwd })
/** Has Git run the programs that a repository's settings name; those that were shown, and no others. */
export async function trustGitPrograms(cwd: string, programs: readonly string[]): Promise<void> {
  await invokeBackend('trust_git_programs', { cwd, programs: [...programs] })
}
