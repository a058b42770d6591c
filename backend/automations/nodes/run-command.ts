import { mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import { remove } from '@system/files.ts'
import { findGitShell } from '@system/plain-shell.ts'
import { quoteWord } from '@system/shells.ts'
import {
  assignVariables,
  type FilledCommand,
  quote,
  VALUES_FILE,
  withOwnVariables,
} from '../command-values.ts'
import { describeExit, type NodeContext, folderOf } from '../run-context.ts'
import type { ShellResult } from '../shell.ts'

/**
 * Linux starts no program with an argument or a variable of 128 KB or more, and variables of Windows have at most 32,767 letters. So
 * longer commands and values are read from files.
 */
const MOST_BYTES = process.platform === 'win32' ? 30_000 : 100_000

/** Calls `run` with a command that is short enough to be started. */
async function withShortCommand<T>(
  filled: FilledCommand,
  run: (short: FilledCommand) => Promise<T>,
): Promise<T> {
  const { command, env } = filled
  const size = Buffer.byteLength([command, ...Object.values(env)].join(''))
  if (size < MOST_BYTES) return await run(filled)
  return await withFiles({ values: assignVariables(env), command }, files => {
    // Without a slash, `sh` would look for the file in PATH.
    const [values, code] = [files.values, files.command].map(path => path.replaceAll(sep, '/'))
    return run({ command: `. ${quote(values!)}\n. ${quote(code!)}`, env: { [VALUES_FILE]: values! } })
  })
}
async function withFiles<T, Name extends string>(
  texts: Record<Name, string>,
  run: (files: Record<Name, string>) => Promise<T>,
): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'orvo-command-'))
  try {
    const names = Object.keys(texts) as Name[]
    const files = names.map(name => [name, join(folder, name)] as const)
    for (const [name, path] of files) await writeFile(path, texts[name])
    return await run(Object.fromEntries(files) as Record<Name, string>)
  } finally {
    await remove(folder)
  }
}

/**
 * Calls `run` with a line that runs the command in a terminal. On Windows, terminals have another shell than scripts, so the line
 * starts Git's shell there.
 */
export function withTerminalLine<T>(filled: FilledCommand, run: (line: string) => Promise<T>): Promise<T> {
  if (process.platform !== 'win32') return withShortCommand(filled, short => run(withOwnVariables(short)))
  return withFiles({ command: withOwnVariables(filled) }, files =>
    run([findGitShell(), files.command].map(quoteWord).join(' ')),
  )
}

export async function runCommand(
  context: NodeContext<'projectId'>,
  filled: FilledCommand,
  timeoutMs: number | null = null,
): Promise<ShellResult> {
  const { environment, onKill, runShell, signal } = context
  const cwd = await folderOf(context)
  // When the whole run is stopped, `signal` asks the command to end, and lets it finish what it is doing.
  const onStart = (kill: () => void) => onKill(withRun => withRun || kill())
  const result = await withShortCommand(filled, ({ command, env }) =>
    runShell({ command, cwd, env: { ...environment, ...env }, timeoutMs, signal, onStart }),
  )
  if (result.exitCode === null) signal.throwIfAborted()
  return result
}
export function requireSuccess({ exitCode, stderr }: ShellResult): void {
  if (exitCode !== 0) throw new Error(stderr.trim() || describeExit('The command', exitCode))
}
