import type { Project } from '../contract/workspace.ts'
import { forgeItemKey } from '../forge-refs.ts'
import { envScopedKey } from '../project-envs.ts'
import { createPackageShellBinding, createProjectShellBinding } from './pane-binding-factories.ts'
import type {
  BrowserBinding,
  CustomScriptBinding,
  PaneBinding,
  ShellBinding,
  TaskBinding,
  TaskBoardBinding,
} from './pane-binding-types.ts'

/** The place where a shell starts. Several terminals may share it. */
export function getShellLocationKey({ scope, projectId, groupId }: ShellBinding): string {
  return scope === 'project' ? `shell:project:${projectId}` : `shell:group:${groupId ?? projectId}`
}
/** The key of a single terminal at that place. */
export function getShellInstanceKey(binding: ShellBinding): string {
  const instance = binding.instanceId?.trim()
  return getShellLocationKey(binding) + (instance ? `:instance:${instance}` : '')
}
export const isShellLocationKey = (key: string): boolean =>
  key.startsWith('shell:') && !key.includes(':instance:')
/** The place of a terminal, without its environment. */
export const shellLocationOf = (key: string): string => stripEnvSuffix(key).split(':instance:')[0]!
/** The places for terminals in projects: the project's own folder and those of its packages. */
export function listProjectShellKeys(projects: readonly Project[]): string[] {
  return projects.flatMap(project =>
    [
      createProjectShellBinding(project),
      ...project.scriptGroups.map(group => createPackageShellBinding(project, group)),
    ].map(getShellLocationKey),
  )
}
export function getTaskBindingKey({ taskId, draftId }: TaskBinding): string {
  return taskId === null ? `task-draft:${draftId ?? ''}` : `task:${taskId}`
}
export function getTaskBoardBindingKey({ projectId }: TaskBoardBinding): string {
  return `task-board:${projectId}`
}
export function getBrowserBindingKey({ browserId }: BrowserBinding): string {
  return `browser:${browserId}`
}
function commandKey({ purpose, program, args, command }: CustomScriptBinding): string {
  if (purpose?.kind === 'agentLogin') return `agentLogin:${purpose.agentId}:${purpose.methodId}`
  return program ? `program:${JSON.stringify([program, args ?? []])}` : command
}

/** The key of a pane's process and status. Panes with the same key show the same content. */
export function getBindingRuntimeKey(binding: PaneBinding, paneId: string): string
export function getBindingRuntimeKey(binding: PaneBinding | null, paneId: string): string | null
export function getBindingRuntimeKey(binding: PaneBinding | null, paneId: string): string | null {
  switch (binding?.kind) {
    case undefined:
      return null
    case 'script':
      return envScopedKey(`script:${binding.scriptId}`, binding.envId)
    case 'shell':
      return envScopedKey(getShellInstanceKey(binding), binding.envId)
    case 'customScript':
      return envScopedKey(`customScript:${binding.cwd}:${commandKey(binding)}`, binding.envId)
    case 'ai':
      return `ai:${binding.threadId ?? paneId}`
    case 'gitCommit':
    case 'gitCommitGraph':
      return `${binding.kind}:${binding.projectId}`
    case 'gitCommitDiff':
      return `gitCommitDiff:${binding.projectId}:${binding.commitSha}`
    case 'gitRefDiff':
      return `gitRefDiff:${binding.projectId}:${binding.baseRef}..${binding.headRef}`
    case 'gitFileHistory':
      return `gitFileHistory:${binding.projectId}:${binding.cwd}:${binding.path}`
    case 'gitBlame':
      return `gitBlame:${binding.projectId}:${binding.cwd}:${binding.path}:${binding.rev ?? 'worktree'}`
    case 'gitWorktree':
      return `gitWorktree:${binding.projectId}:${binding.worktreePath}`
    case 'automation':
      return `automation:${binding.automationId}`
    case 'libraryContent':
      return `libraryContent:${binding.projectId ?? 'none'}:${binding.filter.type}`
    case 'pullRequest':
      return forgeItemKey('pr', binding)
    case 'pullRequestDiff':
      return forgeItemKey('pr-diff', binding)
    case 'task':
      return getTaskBindingKey(binding)
    case 'taskBoard':
      return getTaskBoardBindingKey(binding)
    case 'browser':
      return getBrowserBindingKey(binding)
    case 'extension':
      return `extension:${binding.instanceId}`
    case 'artifact':
      return artifactRuntimeKey(paneId)
    case 'unresolvedBinding': {
      const { scriptName, packageName, label } = binding.hint
      return `unresolved:${binding.originalKind}:${binding.projectId}:${scriptName || packageName || label || ''}`
    }
  }
}
/** Keys of embedded pages: in an artifact pane, and for an artifact selected in a library pane. */
export const artifactRuntimeKey = (paneId: string): string => `artifact:${paneId}`
export const libraryArtifactRuntimeKey = (paneId: string, artifactId: string): string =>
  `artifact:library:${paneId}:${artifactId}`
export function stripEnvSuffix(key: string): string {
  return key.split('@env:', 1)[0]!
}
