import { execFileSync } from 'node:child_process'
import { resolve } from 'node:path'
import { findProgram, isProgram, type ProgramStart } from './programs.ts'

/** Finds the shell that Git for Windows brings along and runs hooks in. */
export function findGitShell(): string {
  let folder = ''
  try {
    // Answers with a folder such as "C:/Program Files/Git/mingw64/libexec/git-core".
    folder = execFileSync('git', ['--exec-path'], { encoding: 'utf8', windowsHide: true }).trim()
  } catch {
    // Git isn't installed.
  }
  const own = ['bin/sh.exe', 'usr/bin/sh.exe'].map(path => resolve(folder, '../../..', path))
  const shell = (folder && own.find(isProgram)) || findProgram('sh')
  if (!shell)
    throw new Error('The shell that comes with Git for Windows is missing. Install that from git-scm.com.')
  return shell
}

const COMMAND = 'ORVO_COMMAND'
/** Runs a command for `sh`. It may have several lines, and needs the variables in `env`. */
export function byPlainShell(command: string): ProgramStart & { env: Record<string, string> } {
  if (process.platform !== 'win32') return { file: '/bin/sh', args: ['-c', command], env: {} }
  // Git's shell parses arguments in its own way: of two backslashes, it would take one away.
  const args = ['-c', `eval "unset ${COMMAND}; $${COMMAND}"`]
  return { file: findGitShell(), args, env: { [COMMAND]: command } }
}
