import { agentDisplayName, type NamedAgent } from '../agent-ids.ts'
import type { ProjectScript } from '../contract/workspace.ts'
import {
  getBrowserPaneDescription,
  getBrowserPaneTitle,
  getMissingBindingReason,
  getMissingBindingTitle,
  getTaskBoardKindLabel,
  getTaskBoardPaneTitle,
  getTaskPaneKindLabel,
  getTaskPaneTitle,
} from './pane-binding-texts.ts'
import type { CustomScriptBinding, PaneBinding, ScriptBinding, ShellBinding } from './pane-binding-types.ts'
import { getShellLocationKey } from './runtime-keys.ts'

type FindScript = (
  id: string,
) => Pick<ProjectScript, 'label' | 'command' | 'cwd' | 'sourceName' | 'scriptContent'> | null

/** The person's name for the shell's place, or else the shell's own label. */
export function getShellLabel(binding: ShellBinding, labels: Readonly<Record<string, string>>): string {
  return labels[getShellLocationKey(binding)]?.trim() || binding.label
}
export function applyShellLabel(
  binding: ShellBinding,
  labels: Readonly<Record<string, string>>,
): ShellBinding {
  const label = getShellLabel(binding, labels)
  return label === binding.label ? binding : { ...binding, label }
}

export function isTerminalBinding(
  binding: PaneBinding | null,
): binding is ScriptBinding | ShellBinding | CustomScriptBinding {
  return binding?.kind === 'script' || binding?.kind === 'shell' || binding?.kind === 'customScript'
}

export function getBindingScriptId(binding: PaneBinding | null): string | null {
  return binding?.kind === 'script' ? binding.scriptId : null
}

/** The folder of the pane; null for kinds without one. */
export function getBindingCwd(binding: PaneBinding | null, findScript: FindScript): string | null {
  if (binding?.kind === 'script') return findScript(binding.scriptId)?.cwd ?? null
  if (binding?.kind === 'gitWorktree') return binding.worktreePath
  return binding && 'cwd' in binding ? binding.cwd : null
}

export function getBindingTitle(binding: PaneBinding | null, findScript: FindScript): string {
  if (!binding) return 'Empty pane'
  switch (binding.kind) {
    case 'script':
      return findScript(binding.scriptId)?.label ?? 'Script'
    case 'customScript':
      return binding.name || 'Custom script'
    case 'task':
      return getTaskPaneTitle(binding)
    case 'taskBoard':
      return getTaskBoardPaneTitle(binding)
    case 'browser':
      return getBrowserPaneTitle(binding)
    case 'extension':
      return binding.paneId
    case 'artifact':
      return binding.label || 'Artifact'
    case 'unresolvedBinding':
      return getMissingBindingTitle(binding)
    default:
      return binding.label
  }
}

/** A line below the title with the kind and place of the pane. */
export function getBindingDescription(
  binding: PaneBinding | null,
  findScript: FindScript,
  agents: readonly NamedAgent[] = [],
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
      return `${binding.scope === 'project' ? 'Project terminal' : 'Package terminal'} · ${binding.cwd}`
    case 'customScript':
      return `Custom script · ${binding.command}`
    case 'ai':
      return `AI Agent · ${agentDisplayName(binding.provider, agents)} · ${binding.cwd}`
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
      return getTaskPaneKindLabel(binding)
    case 'taskBoard':
      return getTaskBoardKindLabel()
    case 'browser':
      return getBrowserPaneDescription(binding)
    case 'artifact':
      return binding.label ? `Artifact · ${binding.label}` : 'Artifact'
    case 'extension':
      return binding.extensionId
    case 'unresolvedBinding':
      return getMissingBindingReason(binding)
  }
}
