import type { ForgeRef } from '../forge-refs.ts'
import { envScopedKey } from '../project-envs.ts'
import type { CustomScriptBinding, PaneBinding, ShellBinding } from './pane-binding-types.ts'

/** The place where a shell opens; several terminals may share it. */
export function getShellLocationKey({ scope, projectId, groupId }: ShellBinding): string {
  return scope === 'project' ? `shell:project:${projectId}` : `shell:group:${groupId ?? projectId}`
}
function shellKey(binding: ShellBinding): string {
  const instance = binding.instanceId?.trim()
  return getShellLocationKey(binding) + (instance ? `:instance:${instance}` : '')
}
function commandKey({ purpose, program, args, command }: CustomScriptBinding): string {
  if (purpose?.kind === 'agentLogin') return `agentLogin:${purpose.agentId}:${purpose.methodId}`
  return program ? `program:${JSON.stringify([program, args ?? []])}` : command
}
function forgePrefix({ forge, instance }: Partial<ForgeRef>): string {
  return forge ? `${forge}:${instance ?? ''}/` : ''
}

/** What a pane's runtime and status are stored by: panes with the same key show the same thing. */
export function getBindingRuntimeKey(binding: PaneBinding, paneId: string): string
export function getBindingRuntimeKey(binding: PaneBinding | null, paneId: string): string | null
export function getBindingRuntimeKey(binding: PaneBinding | null, paneId: string): string | null {
  switch (binding?.kind) {
    case undefined:
      return null
    case 'script':
      return envScopedKey(`script:${binding.scriptId}`, binding.envId)
    case 'shell':
      return envScopedKey(shellKey(binding), binding.envId)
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
      return `pr:${forgePrefix(binding)}${binding.repoFullName}#${binding.number}`
    case 'pullRequestDiff':
      return `pr-diff:${forgePrefix(binding)}${binding.repoFullName}#${binding.number}`
    case 'task':
      return binding.taskId === null ? `task-draft:${binding.draftId ?? ''}` : `task:${binding.taskId}`
    case 'taskBoard':
      return `task-board:${binding.projectId}`
    case 'browser':
      return `browser:${binding.browserId}`
    case 'extension':
      return `extension:${binding.instanceId}`
    case 'artifact':
      return `artifact:${paneId}`
    case 'unresolvedBinding': {
      const { scriptName, packageName, label } = binding.hint
      return `unresolved:${binding.originalKind}:${binding.projectId}:${scriptName || packageName || label || ''}`
    }
  }
}
export function stripEnvSuffix(key: string): string {
  return key.split('@env:', 1)[0]!
}
