import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { chmod, mkdir, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { quoteDesktopArgument } from '@shared/desktop-entry.ts'
import { desktopLauncher, withoutTerminal } from '@system/own-start.ts'
import { writeWholeFile } from '../write-whole-file.ts'

const RUN_KEY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Run`

/** A file that makes the system start Orvo when the person logs in. */
interface LoginFile {
  path: string
  text: string
}

/** Returns the command that starts Orvo, as the host has passed it on. Null if the backend was started by hand. */
function ownCommand({ VELMORA_HOST_EXECUTABLE, VELMORA_HOST_ARGS, ORVO_PROFILE }: NodeJS.ProcessEnv) {
  if (!VELMORA_HOST_EXECUTABLE) return null
  const host = [VELMORA_HOST_EXECUTABLE, ...(JSON.parse(VELMORA_HOST_ARGS || '[]') as string[])]
  // The desktop's launcher also works after an update has removed this Node.js.
  if (process.platform === 'linux' && !ORVO_PROFILE && existsSync(desktopLauncher()))
    return ['/bin/sh', desktopLauncher()]
  const command = withoutTerminal(host)
  const isPosix = process.platform !== 'win32'
  return ORVO_PROFILE && isPosix ? ['/usr/bin/env', `ORVO_PROFILE=${ORVO_PROFILE}`, ...command] : command
}

function desktopLoginFile(name: string, command: readonly string[], env: NodeJS.ProcessEnv): LoginFile {
  const lines = ['Type=Application', 'Name=Orvo', `Exec=${command.map(quoteDesktopArgument).join(' ')}`]
  return {
    path: join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart', `${name}.desktop`),
    text: ['[Desktop Entry]', ...lines, ''].join('\n'),
  }
}
/** launchd reads this file at the next login. Loading it by `launchctl` would open a second Orvo at once. */
function macLoginFile(name: string, command: readonly string[]): LoginFile {
  const text = (value: string) => `<string>${value.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</string>`
  const entries = [
    `<key>Label</key>${text(name)}`,
    `<key>ProgramArguments</key><array>${command.map(text).join('')}</array>`,
    '<key>RunAtLoad</key><true/>',
    // Otherwise, macOS slows down Orvo and all that it runs, like a service in the background.
    `<key>ProcessType</key>${text('Interactive')}`,
  ]
  return {
    path: join(homedir(), 'Library', 'LaunchAgents', `${name}.plist`),
    text: `<?xml version="1.0" encoding="UTF-8"?>\n<plist version="1.0"><dict>${entries.join('')}</dict></plist>\n`,
  }
}

async function register(wanted: boolean): Promise<void> {
  const { env } = process
  const command = ownCommand(env)
  if (!command) return
  // Each profile has an entry of its own, so that several can be started.
  const profile = env.ORVO_PROFILE && createHash('sha256').update(env.ORVO_PROFILE).digest('hex').slice(0, 8)
  const name = ['app.orvo.Orvo', ...(profile ? [profile] : [])].join('.')
  if (process.platform === 'win32') {
    const quoted = command.map(argument => `"${argument}"`).join(' ')
    const change = wanted ? ['add', RUN_KEY, '/v', name, '/d', quoted] : ['delete', RUN_KEY, '/v', name]
    await promisify(execFile)('reg', [...change, '/f'])
    return
  }
  const file =
    process.platform === 'darwin' ? macLoginFile(name, command) : desktopLoginFile(name, command, env)
  if (!wanted) return rm(file.path, { force: true })
  await mkdir(dirname(file.path), { recursive: true })
  writeWholeFile(file.path, file.text)
  // launchd ignores files that a group may change, and the person's umask may allow that for new files.
  await chmod(file.path, 0o644)
}

export function setLaunchAtLogin(wanted: boolean): void {
  register(wanted).catch(error => console.error('[settings] launch at login:', error.message))
}
