import { spawnSync } from 'node:child_process'
import { realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, delimiter, join } from 'node:path'
import { writeHostScript } from './script-host.ts'
import { findLoginShell } from './shells.ts'

/** A script for Windows Script Host that starts a program without a console window, which the person could close by mistake. */
const WITHOUT_CONSOLE = `var words = []
for (var i = 0; i < WScript.Arguments.length; i++)
  words.push('"' + WScript.Arguments(i).replace(/"|\\\\+$/g, '') + '"')
new ActiveXObject('WScript.Shell').Run(words.join(' '), 0, false)
`

/** fnm makes such a folder for each shell, and it is gone after the next login. */
const OF_ONE_SHELL = /[\\/]fnm_multishells[\\/]/

function findOwnNode(): string {
  const leadsHere = (path: string) => {
    try {
      return realpathSync(path) === process.execPath
    } catch {
      return false
    }
  }
  const places = (process.env.PATH ?? '')
    .split(delimiter)
    .filter(folder => !OF_ONE_SHELL.test(folder))
    .map(folder => join(folder, basename(process.execPath)))
  return places.find(leadsHere) ?? process.execPath
}
/**
 * The Node.js that runs this program, by its name in `PATH`. Homebrew keeps each version in a folder of its own, and an update
 * deletes that, so the real path may be gone the next day.
 */
export const OWN_NODE = findOwnNode()

/**
 * Shell code that starts "$0" with its arguments. If that was removed, it takes the `node` that the person's shell finds now. Fish
 * has another name for the arguments, and counts the first word as one.
 */
export const START_OR_SUCCESSOR = `[ -x "$0" ] && exec "$0" "$@"; case $SHELL in \
*/fish) exec "$SHELL" -ic 'exec node $argv' -- "$@";; \
*) exec "\${SHELL:-bash}" -ic 'exec node "$@"' node "$@";; esac`

/** The script by which a desktop on Linux starts Orvo: from its menu, for a link and at login. */
export const desktopLauncher = (): string =>
  join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'orvo', 'open-link.sh')

/** The command with which the system starts Orvo without a terminal, such as at login or for a link. */
export function withoutTerminal(command: readonly string[], env = process.env): string[] {
  // Only a login shell has the person's full PATH.
  if (process.platform === 'darwin') {
    return [findLoginShell(env, '/bin/zsh'), '-lc', START_OR_SUCCESSOR, ...command]
  }
  if (process.platform !== 'win32') return [...command]
  return ['wscript.exe', '//B', '//E:jscript', writeHostScript('start.js', WITHOUT_CONSOLE), ...command]
}

/**
 * Keeps this program running when the terminal is closed in which Orvo was started. Otherwise, the second line that can't be logged there
 * would end it, with all scripts and agents.
 */
export function outliveTerminal(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
}

/**
 * Starts this program again without its console on Windows, if that was asked for, and tells if so. Closing the console would end
 * every program in it.
 */
export function leaveConsole(): boolean {
  const { ORVO_LEAVES_CONSOLE: isAsked, ...env } = process.env
  if (process.platform !== 'win32' || !isAsked) return false
  const [file, ...args] = withoutTerminal([OWN_NODE, ...process.argv.slice(1)])
  return spawnSync(file!, args, { env, stdio: 'ignore' }).status === 0
}
