import type { TerminalBlock } from '@shared/contract/terminals.ts'
import type { TerminalBinding } from '../resolve-command.ts'

/** 'typed': typed into the terminal itself, maybe while the previous command was still running. */
export type CommandOrigin = 'composer' | 'typed' | 'other'
/** A command that has started or ended in a shell, for listeners such as the command history. */
export interface ShellCommandRun {
  runtimeKey: string
  binding: TerminalBinding
  /** From the composer, exactly as written, including a leading space; otherwise as the shell reports it. */
  command: string
  cwd: string
  startedAt: number | null
  endedAt: number | null
  exitCode: number | null
  status: TerminalBlock['status']
  origin: CommandOrigin
}
