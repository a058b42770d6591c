import { join, relative, sep } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { personEnvironment } from '@system/person-environment.ts'
import { type ProgramStart, startOf, startsIn } from '@system/programs.ts'
import { byOwnShell } from '@system/shells.ts'
import { whenAnswering } from '../answering-folders.ts'
import { explainFolder } from '../explain-folder.ts'
import { environmentBeforeShell, learnOwnEnvironment } from '../environment.ts'
import { type PrepareSuccessor, prepareShell } from './shell-integration.ts'

export type TerminalBinding = Extract<PaneBinding, { kind: 'script' | 'shell' | 'customScript' }>

export interface ResolvedCommand extends ProgramStart {
  cwd: string
  env: Record<string, string>
  markKey?: string
  prepareSuccessor?: PrepareSuccessor
}

let background = '#000000'
/** Sets the background colour that programs are told in `COLORFGBG`. Editors and others choose their colours by it. */
export function setTerminalBackground(color: string): void {
  background = color
}
function describeColors(): string {
  const [r, g, b] = [1, 3, 5].map(at => Number.parseInt(background.slice(at, at + 2), 16))
  return r! + g! + b! > 384 ? '0;15' : '15;0'
}

export function terminalEnvironment(env = environmentBeforeShell()): Record<string, string> {
  // GnuPG would ask for passphrases in the terminal from which Orvo was started. Without this variable, it asks in its own.
  const { GPG_TTY: _, ...known } = personEnvironment(env)
  return {
    ...known,
    TERM_PROGRAM: 'Orvo',
    COLORTERM: 'truecolor',
    COLORFGBG: describeColors(),
  }
}

function findScript(projects: Project[], scriptId: string) {
  for (const project of projects)
    for (const group of project.scriptGroups)
      for (const script of group.scripts) if (script.id === scriptId) return { project, script }
  throw new Error('This script no longer exists in its project.')
}

/**
 * Returns the folder in which a terminal starts. For a script in a worktree, that is the folder in the worktree which corresponds
 * to the script's.
 */
export function workingFolder(binding: TerminalBinding, projects: Project[]): string {
  if (binding.kind !== 'script') return binding.cwd
  const { project, script } = findScript(projects, binding.scriptId)
  const inside = relative(project.path, script.cwd)
  const moves = binding.envRootPath && inside !== '..' && !inside.startsWith(`..${sep}`)
  return moves ? join(binding.envRootPath!, inside) : script.cwd
}

/** Returns the folder in which a pane's program starts now. A new shell starts in `stood`, the last folder of the previous one. */
export async function findStartFolder(
  binding: TerminalBinding,
  projects: Project[],
  stood: string,
): Promise<string> {
  const cwd = workingFolder(binding, projects)
  await whenAnswering(cwd)
  const fault = explainFolder(cwd)
  if (fault) throw new Error(fault)
  if (binding.kind !== 'shell') return cwd
  await whenAnswering(stood)
  return explainFolder(stood) ? cwd : stood
}
/**
 * Returns the command that starts a pane's program in the folder `cwd`. Call this right before the start, because the file with the
 * key for a shell's marks is soon deleted.
 */
export async function resolveCommand(
  binding: TerminalBinding,
  projects: Project[],
  folder: string,
  cwd: string,
): Promise<ResolvedCommand> {
  if (binding.kind === 'shell') {
    const env = terminalEnvironment()
    const shell = prepareShell(folder, env)
    return { ...shell, cwd, env: { ...env, ...shell.env } }
  }
  const isKnown = await learnOwnEnvironment()
  const env = terminalEnvironment(process.env)
  if (binding.kind === 'customScript' && binding.program)
    return {
      ...startOf(binding.program, binding.args ?? []),
      cwd,
      env: { ...env, ...binding.env },
    }
  const command =
    binding.kind === 'script' ? findScript(projects, binding.scriptId).script.command : binding.command
  if (!command.trim()) throw new Error('There is no command to run.')
  const start = byOwnShell(command, env, isKnown)
  if (!startsIn(start, cwd))
    throw new Error(
      `Windows runs scripts only in folders with a drive letter. Connect one with the network folder, and open the project from there: ${cwd}`,
    )
  return { ...start, cwd, env }
}
