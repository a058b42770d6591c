import { getSignInEnvironment } from '../agents/sign-in.ts'
import type { Backend } from '../service.ts'
import { readVariableEnvironment } from '../settings/settings-service.ts'
import { withVirtualEnvironment } from '../workspace/virtual-environment.ts'
import type { ResolvedCommand } from './resolve-command.ts'
import type { TerminalSession } from './terminal-session.ts'

/** Options for reading the environment variables of a folder. */
export interface EnvironmentUse {
  isShell?: boolean
  signal: AbortSignal
  /** Called when the person trusts the folder's files, and only its environment is missing. */
  loads?: () => void
}

/** Returns all environment variables for a terminal's program. `ofFolder` are those of its folder, where undefined removes one. */
export function programEnvironment(
  backend: Backend,
  { kind, signInAgent }: TerminalSession,
  command: ResolvedCommand,
  ofFolder: NodeJS.ProcessEnv | undefined,
): Record<string, string> {
  const env = {
    ...command.env,
    // Also in a shell, the folder's variables replace those of all projects.
    ...(!signInAgent && readVariableEnvironment(backend.database.documents)),
    ...ofFolder,
    // A sign-in gets the variables with which the agent will work. With others, the agent would be signed in to another account.
    ...(signInAgent && getSignInEnvironment(backend, signInAgent)),
  }
  const known = kind === 'shell' || signInAgent ? env : withVirtualEnvironment(command.cwd, env)
  return Object.fromEntries(
    Object.entries(known).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])),
  )
}
