import { existsSync } from 'node:fs'
import type { Project } from '@shared/contract/workspace.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { Documents } from '../storage/documents.ts'
import { listProjects } from '../workspace/app-data.ts'
import type { TerminalBinding } from './resolve-command.ts'

/**
 * Collects the terminals in a stored layout. They occur at several places: in its panes, and in the lists of what the panes
 * showed before.
 */
function collect(value: unknown, keys: Set<string>): void {
  if (typeof value !== 'object' || value === null) return
  const binding = value as PaneBinding
  if ('kind' in value && isTerminalBinding(binding)) keys.add(getBindingRuntimeKey(binding, ''))
  for (const part of Object.values(value)) collect(part, keys)
}

/** Returns the keys of all terminals that can be shown again, in a dashboard or a stored tab. The tab may be closed. */
function listNamedTerminals(documents: Documents): Set<string> {
  const keys = new Set<string>()
  collect(documents.list('ui'), keys)
  collect(documents.list('dashboard'), keys)
  return keys
}

export function isWorktreeGone({ envId }: TerminalBinding): boolean {
  const folder = worktreePathOfEnvId(envId)
  return folder !== null && !existsSync(folder)
}
function isProjectGone(binding: TerminalBinding, projects: readonly Project[]): boolean {
  if (binding.kind === 'customScript') return false
  const isOf = ({ id, scriptGroups }: Project) =>
    binding.kind === 'shell'
      ? binding.projectId === id
      : // A script may be missing only for now, because another branch is checked out.
        binding.scriptId.startsWith(`${id}:`) ||
        scriptGroups.some(({ scripts }) => scripts.some(script => script.id === binding.scriptId))
  return !projects.some(isOf)
}

interface ClosedTerminal {
  key: string
  binding: TerminalBinding
}
/**
 * Returns which closed terminals are to be forgotten, with their output: all except for the latest `kept` ones. Those stay that a
 * closed tab or a dashboard would show again, and scripts: the person finds the output of the last run at the script. Of a removed
 * project, none stays.
 */
export function listForgettable<T extends ClosedTerminal>(
  closed: readonly T[],
  kept: number,
  documents: Documents,
): T[] {
  const projects = listProjects(documents)
  const ofNoProject = closed.filter(({ binding }) => isProjectGone(binding, projects))
  const passing = closed.filter(
    one => !ofNoProject.includes(one) && (one.binding.kind !== 'script' || isWorktreeGone(one.binding)),
  )
  if (passing.length <= kept) return ofNoProject
  const named = listNamedTerminals(documents)
  const unnamed = passing.filter(({ key }) => !named.has(key))
  return [...ofNoProject, ...unnamed.slice(0, Math.max(0, unnamed.length - kept))]
}
