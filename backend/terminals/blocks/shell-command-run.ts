import type { TerminalBlock } from '@shared/contract/terminals.ts'
import type { TerminalBinding } from '../resolve-command.ts'

/** Written in the composer, or typed into the terminal itself, maybe while the command before it still ran. */
export type CommandOrigin = 'composer' | 'typed' | 'other'
/** A command that has begun or ended in a shell, for whoever keeps a history of them. */
export interface ShellCommandRun {
  runtimeKey: string
  binding: TerminalBinding
  /** Exactly as it was written in the composer, with a blank before it, else as the shell tells it. */
  command: string
  cwd: string
  startedAt: number | null
  endedAt: number | null
  exitCode: number | null
  status: TerminalBlock['status']
  origin: CommandOrigin
}
