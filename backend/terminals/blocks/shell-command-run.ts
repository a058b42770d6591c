import type { TerminalBlock } from '@shared/contract/terminals.ts'
import type { TerminalBinding } from '../resolve-command.ts'

/**
 * Origin of a command. 'composer' is the app's own command field. 'typed' means typed into the terminal, maybe while the previous
 * command was still running.
 */
export type CommandOrigin = 'composer' | 'typed' | 'other'
/** A command that has started or ended in a shell. Listeners, such as the command history, are told about each. */
export interface ShellCommandRun {
  runtimeKey: string
  binding: TerminalBinding
  /**
   * The command line. If it came from the composer, it is exactly as written, including a leading space. Otherwise, it is as the
   * shell reports it.
   */
  command: string
  cwd: string
  startedAt: number | null
  endedAt: number | null
  exitCode: number | null
  status: TerminalBlock['status']
  origin: CommandOrigin
}
