/*
 * Runs shell commands and Git operations in the project's folder. Commands run either hidden,
 * through `run`, which collects their output, or in a visible pane, where the step waits for the
 * session's exit code. Most Git operations go through `invoke`, while diffs and staging are fixed
 * commands that share `run`. A result with an exit code other than 0 becomes an error where
 * `requireSuccess` is called.
 */
import {
  describeExit,
  fieldText,
  filledCommand,
  filledText,
  keep,
  type NodeContext,
  numberField,
  projectOf,
  type RunNode,
} from '../run-context.ts'
import { type FilledCommand, withOwnVariables } from '../command-values.ts'
import type { ShellResult } from '../shell.ts'
import { waitForSession } from './scripts.ts'

/**
 * HEAD compares staged and unstaged changes together, --cached the staged ones, and no option the
 * unstaged ones. --no-ext-diff keeps a configured external diff tool from replacing the plain
 * text.
 */
const DIFFS: Readonly<Record<string, string>> = {
  all: 'git diff --no-ext-diff HEAD',
  staged: 'git diff --no-ext-diff --cached',
  unstaged: 'git diff --no-ext-diff',
}

function run(
  context: NodeContext,
  { command, env: values }: FilledCommand,
  timeoutMs: number | null = null,
): Promise<ShellResult> {
  const { environment, onKill, runShell, signal } = context
  // The command's own values come last, so they win over variables of the same name in the
  // environment.
  const env = { ...environment, ...values }
  return runShell({ command, cwd: projectOf(context).path, env, timeoutMs, signal, onStart: onKill })
}
const fixed = (command: string): FilledCommand => ({ command, env: {} })
/**
 * The message is what the command printed to stderr, or a description of the exit code if that is
 * blank.
 */
function requireSuccess({ exitCode, stderr }: ShellResult): void {
  if (exitCode !== 0) throw new Error(stderr.trim() || describeExit('The command', exitCode))
}

const runCommand: RunNode = async context => {
  const filled = filledCommand(context)
  if (!filled.command.trim()) throw new Error('There is no command to run.')
  if (context.node.data.openPane !== true) {
    const output = await run(context, filled)
    // The output is stored in the step before the check, so it remains visible when the command
    // fails.
    context.step.output = { value: output, truncated: false }
    requireSuccess(output)
    return { output }
  }
  const { label } = context.node.data
  // The pane receives just a line of text and no separate environment, so the values have to
  // travel inside the command.
  const command = withOwnVariables(filled)
  const request = { name: label, command, cwd: projectOf(context).path, focus: context.focus === true }
  // Filled by the callback below, once the pane is open, and merged into the output after the
  // session has ended.
  const opened: { key?: string } = {}
  const exitCode = await waitForSession(context, '', async () => {
    const pane = (await context.askPage('openShellPane', request)) as { key: string; sessionId: string }
    opened.key = pane.key
    // Set as soon as the pane exists, so the step points to its terminal while the command is
    // still running.
    context.step.runtimeTarget = { kind: 'terminalSession', key: pane.key }
    return pane.sessionId
  })
  const output = { ...opened, exitCode }
  if (exitCode !== 0) throw new Error(describeExit('The command', exitCode))
  return { output }
}
/**
 * Doesn't require success: the exit code is part of the kept result, so later steps can judge it.
 */
const readShellOutput: RunNode = async context =>
  keep(context, await run(context, filledCommand(context), numberField(context, 'timeoutMs')))
const readGitDiff: RunNode = async context => {
  // An unknown or empty mode falls back to the diff of all changes.
  const result = await run(context, fixed(DIFFS[fieldText(context, 'mode')] ?? DIFFS.all!))
  requireSuccess(result)
  return keep(context, result.stdout)
}

const gitOperation: RunNode = async context => {
  const { invoke, node } = context
  const cwd = projectOf(context).path
  switch (node.data.operation) {
    case 'push':
      await invoke('push_git_repository', { cwd, limit: 1 })
      break
    case 'pull':
      await invoke('pull_git_repository', { cwd, limit: 1 })
      break
    case 'sync':
      await invoke('sync_git_repository', { cwd, limit: 1 })
      break
    case 'fetch':
      await invoke('fetch_git_repository', { cwd, limit: 1 })
      break
    case 'stageAll':
      requireSuccess(await run(context, fixed('git add --all')))
      break
    // Any operation not named above commits.
    default: {
      const message = filledText(context, 'message')
      if (!message.trim()) throw new Error('There is no commit message.')
      // Staging is on unless the option is exactly false, so a node without it stages too.
      const autoStageAll = node.data.autoStageAll !== false
      await invoke('commit_git_changes', { cwd, message, noVerify: false, autoStageAll })
    }
  }
}

export const shellNodes = {
  runShellCommandAction: runCommand,
  readShellOutputAction: readShellOutput,
  readGitDiffAction: readGitDiff,
  gitOperationAction: gitOperation,
} satisfies Record<string, RunNode>
