import type { Project } from '@shared/contract/workspace.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingCwd } from '@shared/workspace/pane-bindings.ts'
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

/**
 * Returns the folder that a git pane can't read before the person trusts its repository: the pane's own, or the project's, whose
 * settings count for all worktrees.
 */
export function findUntrustedFolder(
  { data, git }: Pick<AppState, 'data' | 'git'>,
  binding: PaneBinding | null,
): { project: Project; cwd: string } | null {
  if (!binding?.kind.startsWith('git') || !('projectId' in binding)) return null
  const project = data.projects.find(({ id }) => id === binding.projectId)
  if (!project) return null
  const isUntrusted = (key: string) => git.readFailures[key]?.reason === 'untrusted'
  if (isUntrusted(project.id)) return { project, cwd: project.path }
  const cwd = getBindingCwd(binding, () => null)
  return cwd && isUntrusted(cwd) ? { project, cwd } : null
}

/** Returns the settings because of which git isn't run in a repository. */
export const readUntrustedSettings = (cwd: string): Promise<string[]> =>
  invokeBackend('list_untrusted_git_settings', { cwd })
/** Allows git to run with these settings. Pass exactly those that the person has seen. */
export async function trustGitSettings(cwd: string, settings: readonly string[]): Promise<void> {
  await invokeBackend('trust_git_settings', { cwd, settings: [...settings] })
}
