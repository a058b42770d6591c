import { byCommandInterpreter, findProgram, type ProgramStart } from './programs.ts'

type Environment = Readonly<Record<string, string | undefined>>

/** Tells if a program is a shell, by its name or path. Login shells have a hyphen before their name. */
export const isShellName = (program: string): boolean => /(?:^|\/)-?(?:ba|da|fi|k|z)?sh$/.test(program)

export function findOwnShell({ SHELL }: Environment): string {
  if (process.platform !== 'win32') return SHELL || '/bin/sh'
  // SHELL may be useless: Git's shell on Windows sets it to a path that only that shell understands.
  const found = (SHELL && findProgram(SHELL)) || findProgram('pwsh') || findProgram('powershell')
  return found || process.env.ComSpec || 'cmd.exe'
}

/** Terminals on macOS use login shells, which have the PATH of newly installed tools. */
export const terminalArguments = (): string[] => (process.platform === 'darwin' ? ['-l'] : [])

/**
 * Lines by which bash reads the start-up files that it reads in a terminal. It doesn't do that by itself if it is given a file of
 * Orvo. `ORVO_LOGIN` is set for a login shell.
 */
export const READ_BASH_FILES = `if [ -n "$ORVO_LOGIN" ]; then
  unset ORVO_LOGIN
  [ -r /etc/profile ] && . /etc/profile
  for __orvo_file in ~/.bash_profile ~/.bash_login ~/.profile; do
    [ -r "$__orvo_file" ] && . "$__orvo_file" && break
  done
  unset __orvo_file
else
  [ -r /etc/bash.bashrc ] && . /etc/bash.bashrc
  [ -r ~/.bashrc ] && . ~/.bashrc
fi`

/**
 * Returns the person's shell if it can be started as a login shell and then run command lines for `sh`. Otherwise, returns `other`.
 */
export const findLoginShell = ({ SHELL }: Environment, other: string): string =>
  SHELL && /\/(bash|zsh)$/.test(SHELL) ? SHELL : other

/** Runs a command line in the person's shell. If the environment isn't that of a terminal yet, a login shell makes it. */
export function byOwnShell(command: string, env: Environment, isOfTerminal = false): ProgramStart {
  if (process.platform === 'win32') {
    // The command interpreter runs only the first line, so all are joined by "&". A batch file could have several, but would end with
    // the first `npm`, which is one, too. Comments are left out, because they would hide the rest. Lines that go on in the next, and
    // those around brackets, need no "&".
    const lines = command.replaceAll(/^\s*(?:@?rem\b|::).*/gim, '').trim()
    const line = lines.replaceAll(
      /([&|^(]?)\s*\n\s*(\)?)/g,
      (_, sign: string, end: string) => sign + end || '&',
    )
    return byCommandInterpreter(line)
  }
  const file = findLoginShell(env, '/bin/sh')
  // With "-f", zsh doesn't read `.zshenv` again, which may put other versions of tools first in `PATH`.
  const known = file.endsWith('zsh') ? ['-f', '-c'] : ['-c']
  return { file, args: [...(isOfTerminal ? known : ['-lc']), command] }
}

/** Quotes a name for such a command line. */
export function quoteWord(name: string): string {
  if (/^[\w:./@+-]+$/.test(name)) return name
  return process.platform === 'win32'
    ? `"${name.replaceAll('"', '""')}"`
    : `'${name.replaceAll("'", `'\\''`)}'`
}

/** Whether shells take a character as it is behind a backslash. On Windows, backslashes separate folders. */
export const escapesByBackslash = process.platform !== 'win32'

/** How a command line names a program in the current folder. */
export const programHere = (name: string): string => (process.platform === 'win32' ? '.\\' : './') + name
