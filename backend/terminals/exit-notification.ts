import type { CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { findBindingProject } from '../workspace/templates/binding-project.ts'
import type { TerminalBinding } from './resolve-command.ts'

type Name = 'resolve_terminal_runtime_notification'

/** Returns the notification about the end of a script or command. Null if the person's rules turn it off. */
export function resolveExitNotification(
  { notifications }: Partial<AppSettings>,
  projects: readonly Project[],
  { binding, title }: { binding: TerminalBinding; title: string },
  { code, success, commandExit }: Pick<CommandPayload<Name>, 'code' | 'success' | 'commandExit'>,
): CommandResult<Name> {
  // In a shell, each command's end is reported. In any other terminal, that of the script itself.
  if (commandExit !== (binding.kind === 'shell')) return null
  const own = notifications?.projectOverrides?.[findBindingProject(projects, binding)?.id ?? '']
  const rules = own?.enabled ? own.rules : notifications?.defaults
  if (rules?.[binding.kind]?.[success ? 'success' : 'failure'] === false) return null
  const what = commandExit ? 'Command' : 'Script'
  if (success) return { title, body: `${what} finished` }
  return { title, body: code === null ? `${what} failed` : `${what} exited with code ${code}` }
}
