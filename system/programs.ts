import { execFile } from 'node:child_process'
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import { promisify } from 'node:util'

const SCRIPT = /\.(cmd|bat)$/i
/** On Windows a program is known by its ending, and the one without may be a script for another system. */
const endingsOf = (name: string): string[] =>
  process.platform !== 'win32' || /\.(com|exe|cmd|bat)$/i.test(name) ? [''] : ['.exe', '.cmd', '.bat', '.com']

export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** Where a program lies; null when it isn't installed. */
export function findProgram(command: string): string | null {
  const endings = endingsOf(command)
  const folders = isAbsolute(command) ? [''] : (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  for (const folder of folders)
    for (const ending of endings) {
      const path = join(folder, command + ending)
      if (isProgram(path)) return path
    }
  return null
}

/** On macOS some names stand for an offer to install the developer tools, which opens anew with each call. */
export async function isOnlyOffered(name: string): Promise<boolean> {
  if (process.platform !== 'darwin' || findProgram(name) !== `/usr/bin/${name}`) return false
  return promisify(execFile)('xcode-select', ['-p']).then(
    () => false,
    () => true,
  )
}

export interface ProgramStart {
  file: string
  args: string[]
  /** The arguments are one text for Windows already, and mustn't be quoted again. */
  verbatim?: true
}

const SPECIAL = /[()\][%!^"`<>&|;, *?]/g
/** One argument for a script of `cmd`. It is read twice: when the script is called, and when that hands it on. */
function quoteForScript(argument: string): string {
  if (/^[\w:./\\@+=-]+$/.test(argument)) return argument
  // Programs take backslashes for themselves, but for those before a quote.
  const quoted = `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
  return quoted.replace(SPECIAL, '^$&').replace(SPECIAL, '^$&')
}

/** Runs a line by the command interpreter of Windows. */
export const byCommandInterpreter = (line: string): ProgramStart => ({
  file: process.env.ComSpec || 'cmd.exe',
  args: ['/d', '/s', '/c', `"${line}"`],
  verbatim: true,
})

/** How to start a program so that each argument arrives as it is. Windows itself finds only those that are no scripts. */
export function startOf(program: string, args: readonly string[]): ProgramStart {
  const file = (process.platform === 'win32' && findProgram(program)) || program
  if (process.platform !== 'win32' || !SCRIPT.test(file)) return { file, args: [...args] }
  return byCommandInterpreter([`"${file}"`, ...args.map(quoteForScript)].join(' '))
}
