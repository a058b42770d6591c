import type { Project, ProjectScript, ScriptGroup } from '../contract/workspace.ts'
import type { PaneBinding, ShellBinding, UnresolvedBinding } from './pane-binding-types.ts'
import { getShellLocationKey } from './runtime-keys.ts'

type FindScript = (
  id: string,
) => Pick<ProjectScript, 'label' | 'command' | 'cwd' | 'sourceName' | 'scriptContent'> | null

export function createProjectShellBinding(project: Pick<Project, 'id' | 'name' | 'path'>): ShellBinding {
  const { id, name, path } = project
  return { kind: 'shell', scope: 'project', projectId: id, groupId: null, label: name, cwd: path }
}
export function createPackageShellBinding(
  project: Pick<Project, 'id'>,
  group: Pick<ScriptGroup, 'id' | 'label' | 'path'>,
): ShellBinding {
  const { id, label, path } = group
  return { kind: 'shell', scope: 'package', projectId: project.id, groupId: id, label, cwd: path }
}
/** A separate terminal at the same place. */
export function createShellBindingInstance(binding: ShellBinding): ShellBinding {
  const { scope, projectId, groupId, label, cwd } = binding
  return { kind: 'shell', scope, projectId, groupId, label, cwd, instanceId: crypto.randomUUID() }
}
/** The shell under the name that the person gave its place. */
export function applyShellLabel(
  binding: ShellBinding,
  labels: Readonly<Record<string, string>>,
): ShellBinding {
  const label = labels[getShellLocationKey(binding)]?.trim() || binding.label
  return label === binding.label ? binding : { ...binding, label }
}

/** Whether a process or an agent works behind the pane; everything else shows records. */
export function isSessionBinding(binding: PaneBinding | null): boolean {
  return isTerminalBinding(binding) || binding?.kind === 'ai'
}
export function isTerminalBinding(binding: PaneBinding | null): boolean {
  return binding?.kind === 'script' || binding?.kind === 'shell' || binding?.kind === 'customScript'
}

/** Where the pane works, if its kind works in a folder. */
export function getBindingCwd(binding: PaneBinding | null, findScript: FindScript): string | null {
  if (binding?.kind === 'script') return findScript(binding.scriptId)?.cwd ?? null
  if (binding?.kind === 'gitWorktree') return binding.worktreePath
  return binding && 'cwd' in binding ? binding.cwd : null
}

function missingTitle({ hint, originalKind }: UnresolvedBinding): string {
  return `Missing: ${hint.scriptName || hint.label || hint.automationName || originalKind}`
}
export function getBindingTitle(binding: PaneBinding | null, findScript: FindScript): string {
  if (!binding) return 'Empty pane'
  switch (binding.kind) {
    case 'script':
      return findScript(binding.scriptId)?.label ?? 'Script'
    case 'customScript':
      return binding.name || 'Custom script'
    case 'task':
      return binding.label || (binding.taskId === null ? 'New task' : 'Task')
    case 'taskBoard':
      return binding.label || 'Tasks'
    case 'browser':
      return binding.label || binding.url || 'Browser'
    case 'extension':
      return binding.paneId
    case 'artifact':
      return binding.label || 'Artifact'
    case 'unresolvedBinding':
      return missingTitle(binding)
    default:
      return binding.label
  }
}

/** One line under the title: what kind of thing it is, and where. */
export function getBindingDescription(
  binding: PaneBinding | null,
  findScript: FindScript,
  agentName: (id: string) => string = id => id,
): string {
  switch (binding?.kind) {
    case undefined:
      return 'Drop a script or terminal here.'
    case 'script': {
      const script = findScript(binding.scriptId)
      if (!script) return 'Unavailable script'
      return [script.sourceName, script.scriptContent ?? script.command].filter(Boolean).join(' · ')
    }
    case 'shell':
      return `${binding.scope === 'project' ? 'Project' : 'Package'} terminal · ${binding.cwd}`
    case 'customScript':
      return `Custom script · ${binding.command}`
    case 'ai':
      return `AI Agent · ${agentName(binding.provider)} · ${binding.cwd}`
    case 'gitCommit':
      return `Git commit · ${binding.cwd}`
    case 'gitCommitDiff':
      return `Git commit diff · ${binding.cwd}`
    case 'gitCommitGraph':
      return `Git commit tree · ${binding.cwd}`
    case 'gitRefDiff':
      return `Git compare · ${binding.baseRef}…${binding.headRef}`
    case 'gitFileHistory':
      return `Git file history · ${binding.path}`
    case 'gitBlame':
      return `Git blame · ${binding.path}`
    case 'gitWorktree':
      return `Git worktree · ${binding.worktreePath}`
    case 'automation':
      return 'Automation flow'
    case 'libraryContent':
      return 'Library content'
    case 'pullRequest':
      return `Pull request · ${binding.repoFullName}#${binding.number}`
    case 'pullRequestDiff':
      return `Pull request diff · ${binding.repoFullName}#${binding.number}`
    case 'task':
      return binding.taskId === null ? 'Draft task' : 'Task'
    case 'taskBoard':
      return 'Task board'
    case 'browser':
      return binding.url ? `Browser · ${binding.url}` : 'Browser'
    case 'artifact':
      return binding.label ? `Artifact · ${binding.label}` : 'Artifact'
    case 'extension':
      return binding.extensionId
    case 'unresolvedBinding':
      return `${missingTitle(binding)} was not found in this project`
  }
}
