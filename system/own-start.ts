import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { applicationData } from './places.ts'

/** For the script host of Windows: starts what its arguments name, whose console nobody sees or closes by mistake. */
const WITHOUT_CONSOLE = `var words = []
for (var i = 0; i < WScript.Arguments.length; i++)
  words.push('"' + WScript.Arguments(i).replace(/"|\\\\+$/g, '') + '"')
new ActiveXObject('WScript.Shell').Run(words.join(' '), 0, false)
`

/** The command by which the system itself starts Orvo, as at login or with a link: nobody has opened a terminal for it. */
export function withoutTerminal(command: readonly string[], env = process.env): string[] {
  // Only a login shell knows where the person's tools lie; the system gives its own places alone.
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
