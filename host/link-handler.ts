import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { APP_LINK_SCHEME } from '@shared/app-links.ts'
import { quoteDesktopArgument } from '@shared/desktop-entry.ts'
import { desktopLauncher, START_OR_SUCCESSOR, withoutTerminal } from '@system/own-start.ts'
import { quoteWord } from '@system/shells.ts'
import { installOnMac, installOnWindows } from './launchers.ts'
import { write } from './runtime/browser/browser-profile.ts'

const ENTRY = 'orvo-links.desktop'
const MIME_TYPE = `x-scheme-handler/${APP_LINK_SCHEME}`

/**
 * Desktop entry that adds Orvo to the menu and opens its links. `identity`: lines by which the desktop recognizes our windows.
 */
export function desktopEntry(command: string[], identity: string[] = []): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Orvo',
    'Comment=A workbench for people who write software',
    'Categories=Development;',
    `Exec=${command.map(quoteDesktopArgument).join(' ')} %u`,
    ...identity,
    `MimeType=${MIME_TYPE};`,
    '',
  ].join('\n')
}

/**
 * Shell script that starts this installation with a link. `xdg-open` doesn't support quotes in an entry's command, so a path with
 * spaces needs a script of its own.
 */
export function linkLauncher(command: string[]): string {
  const words = ['/bin/sh', '-c', START_OR_SUCCESSOR, ...command]
  return `exec ${words.map(quoteWord).join(' ')} "$@"\n`
}

interface WindowIdentity {
  /** Icon for the desktop's menu and window list. */
  icon: string
  windowClass: string
}

/** Registry entries that make Windows open `orvo:` links with Orvo. */
function registryEntries(command: string[]): string[][] {
  const scheme = `HKCU\\Software\\Classes\\${APP_LINK_SCHEME}`
  const opener = [...command, '%1'].map(argument => `"${argument}"`).join(' ')
  return [
    [scheme, '/ve', '/d', 'URL:Orvo'],
    [scheme, '/v', 'URL Protocol', '/d', ''],
    [`${scheme}\\shell\\open\\command`, '/ve', '/d', opener],
  ]
}

/** Registers Orvo for the desktop's menu and `orvo:` links, and gives its windows their name and icon. */
export function registerLinkHandler(host: string[], { icon, windowClass }: WindowIdentity): void {
  const command = withoutTerminal(host)
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
  const launcher = desktopLauncher()
  const identity = [`Icon=${icon}`, `StartupWMClass=${windowClass}`]
  const failed = (error: Error | null) => {
    if (error) console.error('[links] some programs may not open orvo: links with Orvo:', error.message)
  }
  if (process.platform === 'win32') {
    for (const entry of registryEntries(command)) execFile('reg', ['add', ...entry, '/f'], failed)
    installOnWindows(command, icon).catch(failed)
  }
  if (process.platform === 'darwin') installOnMac(command, icon).catch(failed)
  if (process.platform !== 'linux') return
  try {
    write(launcher, linkLauncher(command))
    const applications = join(data, 'applications')
    // Orvo's entry is the only one for these links, so it needs no line in the person's `mimeapps.list`. Some desktops find
    // entries only by a cache, which this program writes.
    if (write(join(applications, ENTRY), desktopEntry(['/bin/sh', launcher], identity)))
      execFile('update-desktop-database', [applications], failed)
  } catch (error) {
    failed(error as Error)
  }
}
