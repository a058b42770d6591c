import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { applicationData } from './places.ts'

/** A script for Windows Script Host that starts a program without a console window, which the person could close by mistake. */
const WITHOUT_CONSOLE = `var words = []
for (var i = 0; i < WScript.Arguments.length; i++)
  words.push('"' + WScript.Arguments(i).replace(/"|\\\\+$/g, '') + '"')
new ActiveXObject('WScript.Shell').Run(words.join(' '), 0, false)
`

/** The command with which the system starts Orvo without a terminal, such as at login or for a link. */
export function withoutTerminal(command: readonly string[], env = process.env): string[] {
  // Only a login shell has the person's full PATH.
  if (process.platform === 'darwin') {
    const shell = /\/(bash|zsh)$/.test(env.SHELL ?? '') ? env.SHELL! : '/bin/zsh'
    return [shell, '-lc', 'exec "$0" "$@"', ...command]
  }
  if (process.platform !== 'win32') return [...command]
  const folder = join(applicationData(), 'Orvo')
  const launcher = join(folder, 'start.js')
  mkdirSync(folder, { recursive: true })
  writeFileSync(launcher, WITHOUT_CONSOLE)
  return ['wscript.exe', '//B', '//E:jscript', launcher, ...command]
}
