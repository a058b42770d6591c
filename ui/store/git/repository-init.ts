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

export interface ProjectFolder {
  project: Project
  /** The project's own folder or that of a worktree. */
  cwd: string
}
/** Returns the folder that a git pane can't read before the person trusts its repository. */
export function findUntrustedFolder(
  { data, git }: Pick<AppState, 'data' | 'git'>,
  binding: PaneBinding | null,
): ProjectFolder | null {
  if (!binding?.kind.startsWith('git') || !('projectId' in binding)) return null
  const project = data.projects.find(({ id }) => id === binding.projectId)
  if (!project) return null
  const isUntrusted = (key: string) => git.readFailures[key]?.reason === 'untrusted'
  if (isUntrusted(project.id)) return { project, cwd: project.path }
  const cwd = getBindingCwd(binding, () => null)
  return cwd && isUntrusted(cwd) ? { project, cwd } : null
}

/** Reads the projects again that git couldn't read before an answer about trust. Their views show no branch until then. */
export async function readUntrusted(
  { data, git }: Pick<AppState, 'data' | 'git'>,
  { refreshGitProject }: Pick<RepositoryReads, 'refreshGitProject'>,
): Promise<void> {
  const waiting = data.projects.filter(({ id }) => git.readFailures[id]?.reason === 'untrusted')
  await Promise.all(waiting.map(({ id }) => refreshGitProject(id, { silent: true })))
}

/** Lets git run in these repositories. The views that wait for it hear of the change and are read again. */
export async function trustGitRepositories(places: readonly ProjectFolder[]): Promise<void> {
  await Promise.all(places.map(({ cwd }) => invokeBackend('trust_git_repository', { cwd })))
}
