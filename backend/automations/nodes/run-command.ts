import type { FilledCommand } from '../command-values.ts'
import { describeExit, type NodeContext, projectOf } from '../run-context.ts'
import type { ShellResult } from '../shell.ts'

export function runCommand(
  context: NodeContext<'projectId'>,
  { command, env: values }: FilledCommand,
  timeoutMs: number | null = null,
): Promise<ShellResult> {
  const { environment, onKill, runShell, signal } = context
  const env = { ...environment, ...values }
  return runShell({ command, cwd: projectOf(context).path, env, timeoutMs, signal, onStart: onKill })
}
export function requireSuccess({ exitCode, stderr }: ShellResult): void {
  if (exitCode !== 0) throw new Error(stderr.trim() || describeExit('The command', exitCode))
}
