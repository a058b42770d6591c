import { execFile } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'
import { promisify } from 'node:util'
import { isProgram } from './before-build.mjs'

export { isProgram }

const SCRIPT = /\.(cmd|bat)$/i
/** On Windows a program needs one of these extensions. A file without one may be a script for another system. */
const endingsOf = (name: string): string[] =>
  process.platform !== 'win32' || /\.(com|exe|cmd|bat)$/i.test(name) ? [''] : ['.exe', '.cmd', '.bat', '.com']

/** The path of a program; null if it isn't installed. */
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

/**
 * Finds a program within an application of macOS. `name` is how the application's name begins, because an edition or a version
 * may follow. Of several applications, the one with the shortest name is taken.
 */
export function findInApplications(name: string, program: string): string | null {
  if (process.platform !== 'darwin') return null
  const found = [join(homedir(), 'Applications'), '/Applications'].flatMap(folder => {
    const names = existsSync(folder) ? readdirSync(folder).filter(one => one.startsWith(name)) : []
    const usualFirst = names.toSorted((one, other) => one.length - other.length)
    return usualFirst.map(one => join(folder, one, 'Contents', program))
  })
  return found.find(isProgram) ?? null
}

/** Whether macOS has only a placeholder for this command. Calling it opens a dialog each time, to install the developer tools. */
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
  /** The arguments are a complete command line for Windows, which must not be quoted again. */
  verbatim?: true
}

const SPECIAL = /[()\][%!^"`<>&|;, *?]/g
/** Quotes an argument for a batch script. `cmd` parses it twice: when the script is called, and when the script passes it on. */
function quoteForScript(argument: string): string {
  if (/^[\w:./\\@+=-]+$/.test(argument)) return argument
  // Backslashes have to be doubled only before a quote.
  const quoted = `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
  return quoted.replace(SPECIAL, '^$&').replace(SPECIAL, '^$&')
}

export const byCommandInterpreter = (line: string): ProgramStart => ({
  file: process.env.ComSpec || 'cmd.exe',
  args: ['/d', '/s', '/c', `"${line}"`],
  verbatim: true,
})

/**
 * Whether a program starts in this folder. The command interpreter doesn't enter folders without a drive letter, such as those in the
 * network, and runs the command in the folder of Windows.
 */
export const startsIn = ({ verbatim }: ProgramStart, folder: string): boolean =>
  !verbatim || !folder.startsWith(String.raw`\\`)

/** How to start a program so that it gets exactly these arguments. Windows itself can't start batch scripts directly. */
export function startOf(program: string, args: readonly string[]): ProgramStart {
  const file = (process.platform === 'win32' && findProgram(program)) || program
  if (process.platform !== 'win32' || !SCRIPT.test(file)) return { file, args: [...args] }
  return byCommandInterpreter([`"${file}"`, ...args.map(quoteForScript)].join(' '))
}
