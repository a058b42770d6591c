import type { NamedAgent } from '../agent-ids.ts'
import type { CustomScriptBinding, PaneBinding, ScriptBinding, ShellBinding } from './pane-binding-types.ts'
import { type FindScript, getShellLocationKey, paneKindOf } from './pane-kinds.ts'

/** The person's name for the shell's place, or else the shell's own label. */
function getShellLabel(binding: ShellBinding, labels: Readonly<Record<string, string>>): string {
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

type GitFolderBinding = Extract<PaneBinding, { kind: `git${string}`; cwd: string }>
/** Whether the pane shows the repository in the folder `cwd`. */
export function isGitFolderBinding(binding: PaneBinding | null): binding is GitFolderBinding {
  return !!binding?.kind.startsWith('git') && 'cwd' in binding
}

export function getBindingScriptId(binding: PaneBinding | null): string | null {
  return binding?.kind === 'script' ? binding.scriptId : null
}

/**
 * The folder that the binding names; null for kinds without one. For a script it is in the project's own checkout, even if the
 * pane runs it in a worktree.
 */
export function getBindingCwd(binding: PaneBinding | null, findScript: FindScript): string | null {
  if (binding?.kind === 'script') return findScript(binding.scriptId)?.cwd ?? null
  if (binding?.kind === 'gitWorktree') return binding.worktreePath
  return binding && 'cwd' in binding ? binding.cwd : null
}

export function getBindingTitle(binding: PaneBinding | null, findScript: FindScript): string {
  if (!binding) return 'Empty pane'
  return paneKindOf(binding).title?.(binding, findScript) ?? (binding as { label: string }).label
}

/** A line below the title with the kind and place of the pane. */
export function getBindingDescription(
  binding: PaneBinding | null,
  findScript: FindScript,
  agents: readonly NamedAgent[] = [],
): string {
  return binding
    ? paneKindOf(binding).description(binding, findScript, agents)
    : 'Drop a script or terminal here.'
}
