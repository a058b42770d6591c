import { byCommandInterpreter, findProgram, type ProgramStart } from './programs.ts'

type Environment = Readonly<Record<string, string | undefined>>

/** The shell in which the person types. */
export function findOwnShell({ SHELL }: Environment): string {
  if (process.platform !== 'win32') return SHELL || '/bin/sh'
  // The shell that comes with git names itself by a path that only it knows.
  return (SHELL && findProgram(SHELL)) || findProgram('powershell') || process.env.ComSpec || 'cmd.exe'
}

/** Terminals of macOS are login shells: only these learn of tools that were installed since. */
export const terminalArguments = (): string[] => (process.platform === 'darwin' ? ['-l'] : [])

/** Runs a command line of the person's. A login shell knows the tools that they have added to their path. */
export function byOwnShell(command: string, { SHELL }: Environment): ProgramStart {
  if (process.platform === 'win32') return byCommandInterpreter(command)
  const file = SHELL && /\/(bash|zsh)$/.test(SHELL) ? SHELL : '/bin/sh'
  return { file, args: ['-lc', command] }
}

/** Runs a command line by the shell that every machine with this system has. */
export function byPlainShell(command: string): ProgramStart {
  if (process.platform === 'win32') return byCommandInterpreter(command)
  return { file: '/bin/sh', args: ['-c', command] }
}

/** A name as one word of such a command line. */
export function quoteWord(name: string): string {
  if (/^[\w:./@+-]+$/.test(name)) return name
  return process.platform === 'win32'
    ? `"${name.replaceAll('"', '""')}"`
    : `'${name.replaceAll("'", `'\\''`)}'`
}

/** How a command line names a program that lies in the folder where it runs. */
export const programHere = (name: string): string => (process.platform === 'win32' ? '.\\' : './') + name
